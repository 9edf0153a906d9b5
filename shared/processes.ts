export function processExists(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // Somebody else's process exists too, we just may not signal it.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
