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

/** What a feature of the screens offers the others. File by file: one face would load all of it with each page. */
const offered = {
  billing: ['entry/patient-invoice-footer.tsx', 'payment-names.ts'],
  demo: ['demo-badge.tsx'],
  frame: ['context.ts', 'main-page.tsx', 'page.ts', 'password-prompt.tsx'],
  patients: [
    'card-values.ts',
    'current-patient.ts',
    'patient-form.tsx',
    'patient-line.tsx',
    'patient-picker.tsx',
    'search-palette.tsx',
  ],
  users: ['signed-in-people.tsx'],
};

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
      // The lists of features and pages stand above them all.
      const own = here.split('/')[1];
      if (there !== folder || isTest || own.includes('.') || !inner || feature === own) continue;
      if (folder === 'backend' && !foundations.includes(feature)) {
        if ([`${feature}.ts`, 'operations.ts', own === 'demo' && 'demo.ts'].includes(inner)) continue;
        breaches.push(
          `${here}: reach backend/${feature} through ${feature}.ts or operations.ts, not ${inner}`,
        );
      }
      if (folder === 'screens' && feature !== 'ui') {
        if (own !== 'ui' && offered[feature]?.some((face) => target === `screens/${feature}/${face}`))
          continue;
        breaches.push(`${here}: ${target} is not offered to other features (tools/walls.mjs lists what is)`);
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
    /(?:^(?:import|export)\s+(type\s)?(?:[^'"`;]*?\sfrom\s+)?|\bimport\(\s*)'([#.][^']+)'/gm,
  )) {
    const target = from.startsWith('#') ? from.slice(1) : relative(top, join(dirname(file), from));
    yield { target: target.replaceAll('\\', '/'), typeOnly: Boolean(typeOnly) };
  }
}
