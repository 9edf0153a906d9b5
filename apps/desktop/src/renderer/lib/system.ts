/** The operating system, as its users call it. */
export function systemName(): string {
  const { userAgent } = navigator;
  if (userAgent.includes('Windows')) return 'Windows';
  return userAgent.includes('Macintosh') ? 'macOS' : 'Linux';
}
