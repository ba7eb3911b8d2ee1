// The walls of the house: which folder may import from which. Fails with a line per breach.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

const top = join(import.meta.dirname, '..');
const mayImport = {
  shared: [],
  rules: ['shared'],
  desktop: ['shared'],
  backend: ['desktop', 'rules', 'shared'],
  screens: ['rules', 'shared'],
  'stand-ins': ['shared'],
};

/** Folders of mechanisms that every feature of the back end is made of. */
const foundations = ['core', 'db', 'server'];

const breaches = [];
for (const [folder, allowed] of Object.entries(mayImport)) {
  for (const file of sources(join(top, folder))) {
    const here = relative(top, file).replaceAll('\\', '/');
    for (const { target, typeOnly } of imports(file)) {
      const [there, feature, inner] = target.split('/');
      if (there !== folder && !(there in mayImport)) continue;
      const isTest = /(\.test\.tsx?|\/testing\.ts)$/.test(here);
      if (there !== folder && !allowed.includes(there) && !isTest) {
        if (folder === 'screens' && there === 'backend' && typeOnly) continue;
        breaches.push(`${here}: ${folder}/ may not import ${target}`);
      }
      if (there !== 'backend' || folder !== 'backend' || isTest) continue;
      // The lists of features stand above them all.
      const own = here.split('/')[1];
      if (own.endsWith('.ts')) continue;
      const faces = [`${feature}.ts`, 'operations.ts', own === 'demo' && 'demo.ts'];
      const face = foundations.includes(feature) || faces.includes(inner ?? '');
      if (inner && feature !== own && !face) {
        breaches.push(
          `${here}: reach backend/${feature} through ${feature}.ts or operations.ts, not ${inner}`,
        );
      }
    }
  }
}
if (breaches.length) {
  console.error(breaches.join('\n'));
  process.exit(1);
}

function sources(folder) {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
}

function* imports(file) {
  const text = readFileSync(file, 'utf8');
  for (const [, typeOnly, from] of text.matchAll(
    /^(?:import|export)\s+(type\s)?(?:[^'"`;]*?\sfrom\s+)?'([^']+)'/gm,
  )) {
    if (from.startsWith('#')) yield { target: from.slice(1), typeOnly: Boolean(typeOnly) };
    else if (from.startsWith('.')) {
      yield {
        target: relative(top, join(dirname(file), from)).replaceAll('\\', '/'),
        typeOnly: Boolean(typeOnly),
      };
    }
  }
}
