// Ends the program under a Node.js that cannot run the desk, with a sentence. Written as Node.js 12
// reads it: each program imports this first, and loads the rest afterwards.

/**
 * The versions of Node.js for which SQLite's binding comes ready made, with the least minor one that
 * can build the window. Any other would ask for Python and a compiler.
 */
const NODE_VERSIONS = { 20: 19, 22: 12, 23: 0, 24: 0, 25: 0, 26: 0 };

const [major, minor] = process.versions.node.split('.').map(Number);
if (!(minor >= NODE_VERSIONS[major])) {
  const names = Object.entries(NODE_VERSIONS).map(([name, least]) =>
    least > 0 ? `${name} (from ${name}.${least})` : name,
  );
  const last = names.pop();
  console.error(
    `Kestrova runs on Node.js ${names.join(', ')} and ${last}; this is ${process.versions.node}. ` +
      'Install one of them from https://nodejs.org and start again.',
  );
  process.exit(1);
}
