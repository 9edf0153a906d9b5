import { Icon } from '../kit/icon.tsx';

export interface StatusLine {
  tone: 'busy' | 'idle' | 'error';
  message: string;
}

export const ENGINE_WAIT: StatusLine = {
  tone: 'busy',
  message: 'Waiting for the Engine Runtime to answer.',
};

const GLYPHS = { busy: 'loader', idle: 'check-circle', error: 'alert-circle' } as const;

export function StatusText({ status }: { status: StatusLine }) {
  return (
    <div className="status-line" data-tone={status.tone} role="status" title={status.message}>
      <Icon name={GLYPHS[status.tone]} size={14} />
      <span className="cut">{status.message}</span>
    </div>
  );
}
