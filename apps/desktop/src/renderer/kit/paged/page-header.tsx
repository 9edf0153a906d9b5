import { createContext, type ReactNode, useContext } from 'react';
import { createPortal } from 'react-dom';

/** Two places in the window's header that the view below it fills. */
interface HeaderSlots {
  badge: HTMLElement | null;
  actions: HTMLElement | null;
}

const Slots = createContext<HeaderSlots>({ badge: null, actions: null });

export const PageHeaderSlotsProvider = Slots.Provider;

/** Puts a view's badge and actions into the window's header. */
export function PageHeader({ badge, actions }: { badge?: ReactNode; actions?: ReactNode }) {
  const slots = useContext(Slots);
  return (
    <>
      {badge && slots.badge && createPortal(badge, slots.badge)}
      {actions && slots.actions && createPortal(actions, slots.actions)}
    </>
  );
}
