/** The operating system, as its users call it. */
export function systemName(userAgent = navigator.userAgent): string {
  if (userAgent.includes('Windows')) return 'Windows';
  return userAgent.includes('Macintosh') ? 'macOS' : 'Linux';
}
