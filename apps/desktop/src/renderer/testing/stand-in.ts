import { DEFAULT_SETTINGS } from '#shared/answers/settings.ts';
import type { TradingBridge } from '../lib/bridge.ts';

const fixtures: Record<string, (command: never) => unknown> = {
  'settings.read': () => DEFAULT_SETTINGS,
  'accounts.list': () => [],
};

const bridge: TradingBridge = {
  async invoke(command) {
    const answer = fixtures[command.type];
    if (!answer) throw new Error(`The stand-in has no answer to ${command.type}.`);
    return answer(command as never);
  },
  subscribe: () => () => {},
};

Object.defineProperty(window, 'trading', { value: bridge });
