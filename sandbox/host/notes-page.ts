/** The host's one page. It asks the desk for holdings and prices, and the host for a note. */
export const NOTES_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Notes</title>
<style>
  :root { color-scheme: dark light; font: 14px system-ui, sans-serif; }
  body { margin: 24px; }
  textarea { display: block; width: 420px; height: 90px; margin: 6px 0 12px; font: inherit; }
</style>
<h1>Notes of the sandbox's host</h1>
<p id="holdings">Counting…</p>
<label>Note <textarea id="note"></textarea></label>
<button id="keep">Keep on the host</button>
<p id="kept" role="status"></p>
<script type="module" src="notes.js"></script>
</html>`;

/**
 * Runs in the host's page, where `trading` has to be a global: invoke reaches the engine, and host
 * reaches the host's own commands. tell puts either the result or the error's message into the
 * element, so a refusal can be read on the page. An empty note is shown as "nothing yet", and a
 * change notice makes the holdings be counted again, but leaves the textarea alone.
 */
export const NOTES_SCRIPT = `
  const { invoke, host, subscribe } = trading;
  const element = (id) => document.getElementById(id);
  const tell = (id, words) => words.then(String, (error) => error.message).then((text) => {
    element(id).textContent = text;
  });

  async function holdings() {
    const accounts = await invoke({ type: 'accounts.list' });
    return 'This host holds ' + accounts.map(({ id }) => id).join(' and ') + '.';
  }
  const kept = async (command) => 'Kept: ' + ((await host(command)).note || 'nothing yet');

  tell('holdings', holdings());
  tell('kept', kept({ type: 'note.read' }));
  subscribe(() => tell('holdings', holdings()));
  element('keep').onclick = () => tell('kept', kept({ type: 'note.keep', text: element('note').value }));
`;
