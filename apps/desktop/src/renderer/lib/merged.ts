/**
 * Runs the work once more for all calls that came while it ran: notices arrive in bursts, and one
 * read after the last of them tells the same as a read for each. Failures are left to the next call.
 */
export function merged(work: () => Promise<unknown>): () => void {
  let running = false;
  let wanted = false;
  return async () => {
    wanted = true;
    if (running) return;
    running = true;
    while (wanted) {
      wanted = false;
      await work().catch(() => {});
    }
    running = false;
  };
}
