/** As the `ref` of an element: scrolls no further than it takes to show it when it appears. */
export function bringIntoSight(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
