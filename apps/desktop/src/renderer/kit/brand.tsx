/** The product's mark; it stands beside its name, so it says nothing itself. */
export function BrandMark({ size = 22 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 22 22" aria-hidden="true">
      <path d="M2 1h4v20H2z" fill="currentColor" />
      <path d="M8 10.2 15.5 1H21l-9.6 11.4z" fill="var(--kv-accent)" />
      <path d="m12.4 13.6 2.8-3.2L21 21h-5z" fill="currentColor" />
    </svg>
  );
}
