const STEP_MS = 400;

/**
 * Moves animations on that the styles pause, in steps. What the browser runs by itself it draws sixty times a
 * second, which takes a tenth of a core for three dots, and work may wait for hours.
 */
export function startSlowMotion(): void {
  let timer: ReturnType<typeof setInterval> | undefined;
  function step(): void {
    const paused = document.getAnimations().filter(({ playState }) => playState === 'paused');
    for (const animation of paused) animation.currentTime = performance.now();
    if (paused.length > 0) return;
    clearInterval(timer);
    timer = undefined;
  }
  document.addEventListener('animationstart', () => {
    timer ??= setInterval(step, STEP_MS);
  });
}
