import { Dialog } from '@base-ui/react/dialog';
import type { ReactNode, RefObject } from 'react';
import { IconButton } from './button.tsx';
import { type GlyphName, Icon } from './icon.tsx';

interface OverlayProps {
  open: boolean;
  onClose: () => void;
  /** Without it neither Escape nor a press beside the overlay closes it. */
  dismissable?: boolean;
  /** A press beside it leaves it open, so that nothing typed is lost to a slip of the hand. */
  keepsOnPressBeside?: boolean;
  /** The page behind keeps its own scrolling. */
  pageScrolls?: boolean;
  className: string;
  wide?: boolean;
  /** What takes the focus on opening; otherwise the first thing that can. */
  initialFocus?: RefObject<HTMLElement | null>;
  children: ReactNode;
}

/** Anything that covers the window and has to be answered or closed first. */
export function Overlay({
  open,
  onClose,
  dismissable = true,
  keepsOnPressBeside = !dismissable,
  pageScrolls = false,
  className,
  wide = false,
  initialFocus,
  children,
}: OverlayProps) {
  return (
    <Dialog.Root
      open={open}
      modal={pageScrolls ? 'trap-focus' : true}
      // Only a press on the scrim closes it; one on a toast above it does not.
      disablePointerDismissal
      onOpenChange={(_, { event, cancel }) => {
        // A tip inside the overlay may have used this Escape for itself.
        if (dismissable && !event.defaultPrevented) onClose();
        else cancel();
      }}
    >
      <Dialog.Portal>
        <Dialog.Backdrop
          className="scrim"
          // The focus stays where the person was typing.
          onMouseDown={(event) => event.preventDefault()}
          onClick={keepsOnPressBeside ? undefined : onClose}
        />
        <Dialog.Popup
          className={className}
          data-wide={wide || undefined}
          aria-modal
          initialFocus={initialFocus}
        >
          {children}
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** Names the overlay it stands in. */
export const OverlayTitle = Dialog.Title;

interface PanelProps {
  open: boolean;
  title: string;
  icon?: GlyphName;
  onClose: () => void;
  footer?: ReactNode;
  children: ReactNode;
}

interface DrawerProps extends PanelProps {
  subtitle?: ReactNode;
  wide?: boolean;
}

/** A side panel for the detail of one thing. */
export function Drawer({
  open,
  title,
  subtitle,
  icon,
  onClose,
  footer,
  wide = false,
  children,
}: DrawerProps) {
  return (
    <Overlay open={open} onClose={onClose} pageScrolls className="drawer" wide={wide}>
      <OverlayHead title={title} subtitle={subtitle} icon={icon} onClose={onClose} />
      <div className="body scroll">{children}</div>
      {footer && <footer>{footer}</footer>}
    </Overlay>
  );
}

interface ModalProps extends PanelProps {
  dismissable?: boolean;
  initialFocus?: RefObject<HTMLElement | null>;
}

export function Modal({
  open,
  title,
  icon,
  onClose,
  footer,
  dismissable = true,
  initialFocus,
  children,
}: ModalProps) {
  return (
    <Overlay
      open={open}
      onClose={onClose}
      dismissable={dismissable}
      className="modal"
      initialFocus={initialFocus}
    >
      <OverlayHead title={title} icon={icon} onClose={onClose} closable={dismissable} />
      <div className="body scroll">{children}</div>
      {footer && <footer>{footer}</footer>}
    </Overlay>
  );
}

interface OverlayHeadProps {
  title: string;
  subtitle?: ReactNode;
  icon?: GlyphName;
  onClose: () => void;
  closable?: boolean;
}

function OverlayHead({ title, subtitle, icon, onClose, closable = true }: OverlayHeadProps) {
  return (
    <header>
      {icon && <Icon name={icon} />}
      <div>
        <Dialog.Title>{title}</Dialog.Title>
        {subtitle && <div className="hint">{subtitle}</div>}
      </div>
      <IconButton icon="x" label="Close" disabled={!closable} onClick={onClose} />
    </header>
  );
}
