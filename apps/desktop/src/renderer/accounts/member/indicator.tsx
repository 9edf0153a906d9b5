import { Icon } from '../../kit/icon.tsx';
import { look, useKestrova } from './status.ts';

export function KestrovaIndicator({ onOpen }: { onOpen: () => void }) {
  const [status] = useKestrova();
  if (status?.state === 'absent') return null;
  const { tone, name, detail, title } = look(status);
  return (
    <button type="button" className="nav-item member" title={title} onClick={onOpen}>
      <span className="member-glyph">
        <Icon name="user" />
        <i className="dot" data-tone={tone} />
      </span>
      <span className="unseen">{title}</span>
      <span className="nav-text" aria-hidden="true">
        <span className="cut">{name}</span>
        <span className="hint cut">{detail}</span>
      </span>
    </button>
  );
}
