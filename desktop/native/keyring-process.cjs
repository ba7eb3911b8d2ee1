// Runs apart from the back end: a keyring that waits for the user's password blocks its caller.
const { readFileSync } = require('node:fs');

const [, keyring, service] = process.argv;
const { Entry } = require(keyring);
// Linux has a second store, which forgets everything at the next start of the computer.
const entry = new Entry(service, 'secure-storage', { linux: { store: 'secret-service' } });
const text = readFileSync(0, 'utf8');
if (text) entry.setPassword(text);
process.stdout.write(entry.getPassword() ?? '');
