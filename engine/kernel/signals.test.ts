import { expect, test } from 'vitest';
import { KeyedLocks } from './locks.ts';
import { type Signal, SignalBus } from './signals.ts';
import { idle } from './testing/clock.ts';

const order = (state: string): Signal => ({
  kind: 'order-changed',
  accountId: 'anna',
  side: 'SELL',
  state,
});

test('everyone hears a signal before anyone hears what it led to, even beside one that throws', () => {
  const bus = new SignalBus();
  const heard: string[] = [];
  const hear = (name: string) => (signal: Signal) => {
    if (signal.kind === 'order-changed') heard.push(`${name} ${signal.state}`);
  };
  bus.subscribe(() => {
    throw new Error('deaf');
  });
  bus.subscribe((signal) => {
    hear('first')(signal);
    if (signal.kind === 'order-changed' && signal.state === 'LISTED') bus.emit(order('SOLD'));
  });
  bus.subscribe(hear('second'));

  bus.emit(order('LISTED'));
  expect(heard).toEqual(['first LISTED', 'second LISTED', 'first SOLD', 'second SOLD']);

  bus.clear();
  bus.emit(order('LISTED'));
  expect(heard).toHaveLength(4);
});

test('work under one key waits its turn, whatever became of the work before it', async () => {
  const locks = new KeyedLocks();
  const log: string[] = [];
  const work = (name: string) => async () => {
    log.push(`${name} begins`);
    await idle();
    log.push(`${name} ends`);
    if (name === 'broken') throw new Error('broken');
    return name;
  };
  const broken = locks.run('anna', work('broken')).catch((error: Error) => error.message);
  const next = locks.run('anna', work('next'));
  const other = locks.run('bert', work('other'));
  expect(await Promise.all([broken, next, other])).toEqual(['broken', 'next', 'other']);
  expect(log.filter((line) => !line.startsWith('other'))).toEqual([
    'broken begins',
    'broken ends',
    'next begins',
    'next ends',
  ]);
  expect(log.indexOf('other begins')).toBeLessThan(log.indexOf('broken ends'));
});
