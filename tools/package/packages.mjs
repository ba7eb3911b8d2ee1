import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { top } from '../setup.mjs';

/** Draws PDF pages, which the back end leaves to the browser. It would be 36 MB more. */
const unused = ['@napi-rs/canvas'];

/** The folders of the npm packages that the built back end loads, with what they need themselves. */
export function packageFolders(backEnd) {
  const declared = Object.keys(JSON.parse(readFileSync(join(top, 'package.json'), 'utf8')).dependencies);
  const code = readdirSync(backEnd)
    .filter((file) => file.endsWith('.mjs'))
    .map((file) => readFileSync(join(backEnd, file), 'utf8'))
    .join('\n');
  // A package that is loaded by its path is named in a call of `resolve`.
  const isLoaded = (name) => new RegExp(`(from|import\\(|resolve\\()\\s*["'\`]${name}["'\`/]`).test(code);
  const found = new Set();
  const add = (name, from, isOptional) => {
    const folder = findPackage(name, from);
    if (isOptional && (!folder || unused.includes(name))) return;
    if (!folder) throw new Error(`${from} needs ${name}, which isn't installed`);
    if (found.has(folder)) return;
    found.add(folder);
    const { dependencies = {}, optionalDependencies = {}, peerDependencies = {} } = manifestOf(folder);
    const optional = { ...peerDependencies, ...optionalDependencies };
    for (const each in dependencies) add(each, folder, each in optional);
    for (const each in optional) add(each, folder, true);
  };
  for (const name of declared.filter(isLoaded)) add(name, top, false);
  return [...found].map((folder) => relative(top, folder).replaceAll('\\', '/'));
}

const manifestOf = (folder) => JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));

/** Looks in the node_modules of each folder above, as Node.js does. */
function findPackage(name, from) {
  for (let folder = from; ; folder = dirname(folder)) {
    const path = join(folder, 'node_modules', name);
    if (existsSync(join(path, 'package.json'))) return path;
    if (folder === top) return null;
  }
}
