import type { EngineRig } from '#sandbox/engine-rig.ts';
import type { WebFault } from '#sandbox/web/simulated-web.ts';

/** What a venue may do with a change while nobody hears of it, and how long that mostly lasts. */
export const UNANSWERED: readonly WebFault[] = ['silent', 'slow', 'late', 'cut', 'lost', 'overdue'];
export const UNANSWERED_MS = 90_000;

/**
 * A set that fills with the hops by which something was put up for sale, and whose command was stopped
 * before its venue had shown what came of them.
 */
export function stoppedUnseen(rig: EngineRig, hopKind: string): Set<string> {
  const stopped = new Set<string>();
  const unseen = (commandId: string) =>
    rig.database.raw
      .prepare<[string, string], string>(`
        SELECT hop.id FROM work_step AS hop JOIN action ON action.id = hop.action_id
        WHERE hop.command_id = ? AND hop.kind = ? AND resolution IS NULL
          AND action.state IN ('RUNNING', 'AWAITING_OBSERVATION')`)
      .pluck()
      .all(commandId, hopKind);
  const send = rig.send.bind(rig);
  rig.send = (command) => {
    const hopIds = command.type === 'command.stop' ? unseen(command.commandId) : [];
    const answer = send(command);
    // A stop that was refused, or died with the engine, has stopped nothing.
    const note = () => {
      for (const hopId of hopIds) stopped.add(hopId);
    };
    if (hopIds.length > 0) answer.then(note, () => {});
    return answer;
  };
  return stopped;
}
