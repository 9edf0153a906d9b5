import { useEffect, useState } from 'react';
import { Button } from '../kit/button.tsx';
import { engine } from '../lib/engine.ts';
import { forgetHanded } from '../markets/workspace/unsent.ts';

/** Stands below a window that cannot be drawn at all: the way back from an engine host. */
export function LastResort() {
  const [isRemote, setRemote] = useState(false);
  useEffect(() => {
    engine.engineStatus().then(
      ({ kind }) => setRemote(kind === 'remote'),
      () => {},
    );
  }, []);
  const leave = () =>
    engine
      .disconnectHost()
      .then(() => forgetHanded())
      .finally(() => location.reload());
  return isRemote && <Button onClick={leave}>Use this computer</Button>;
}
