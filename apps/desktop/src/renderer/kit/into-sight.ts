/** Scrolls no further than it takes to show the element; as its `ref`, when it appears. */
export function bringIntoSight(element: Element | null | undefined): void {
  element?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}
