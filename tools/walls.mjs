// Checks the import rules between folders and layers, and what loads at start-up. Prints one line per violation.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { startUpPackages } from './build.mjs';

const top = join(import.meta.dirname, '..');

/** The top-level folders that each may import. */
const mayImport = {
  shared: [],
  rules: ['shared'],
  desktop: ['shared'],
  backend: ['desktop', 'rules', 'shared'],
  screens: ['rules', 'shared'],
  'stand-ins': ['shared'],
  web: ['backend', 'desktop', 'rules', 'screens', 'shared', 'stand-ins'],
};

const backendFeatures = featureList('backend');

/** The layers of each side, lowest first. A layer imports only the layers before it. */
const layers = {
  backend: ['core', 'db', 'network', ...backendFeatures, 'features.ts', 'app', 'main.ts'],
  screens: ['data', 'ui', 'shell', ...featureList('screens'), 'features.ts', 'main.tsx'],
};

/** What the first page is made of. */
const firstPagePackages = [
  '@fontsource-variable/ibm-plex-sans',
  '@mantine/core',
  '@mantine/hooks',
  '@mantine/modals',
  '@mantine/notifications',
  '@tabler/icons-react',
  '@tanstack/react-query',
  'i18next',
  'react',
  'react-dom',
  'react-dom/client',
  'react-i18next',
  'react-router',
];

const isTestCode = (file) => /(\.(test|bench|fixture)\.tsx?|\/testing[\w-]*\.ts)$/.test(file);

const violations = Object.keys(mayImport)
  .flatMap(sources)
  .flatMap((file) =>
    importsOf(file).flatMap((imported) => {
      const problem = !isTestCode(file) && problemOf(file, imported);
      return problem ? `${file} imports ${imported.target}: ${problem}` : [];
    }),
  )
  .concat(slowStarts(['backend/app/command-line.ts', 'backend/app/app.ts'], startUpPackages))
  .concat(slowStarts(['screens/main.tsx'], firstPagePackages));
if (violations.length) {
  console.error(violations.join('\n'));
  process.exit(1);
}

function problemOf(file, { target, typeOnly }) {
  const [side, layer] = file.split('/');
  const [targetSide, targetLayer, ...inner] = target.split('/');
  if (!(targetSide in mayImport)) return null;
  if (isTestCode(target)) return 'that is test code';
  if (targetSide !== side) {
    if (side === 'screens' && targetSide === 'backend' && typeOnly) return null;
    return mayImport[side].includes(targetSide) ? null : `${side}/ may not import ${targetSide}/`;
  }
  const order = layers[side];
  if (!order || layer === targetLayer) return null;
  const unlisted = [layer, targetLayer].find((name) => !order.includes(name));
  if (unlisted) return `${unlisted} is missing from ${side}/features.ts`;
  if (order.indexOf(targetLayer) > order.indexOf(layer)) return `${targetLayer} comes after ${layer}`;
  // Screens import file by file: an index would load a whole feature with each page.
  const isBetweenFeatures =
    side === 'backend' && [layer, targetLayer].every((name) => backendFeatures.includes(name));
  if (isBetweenFeatures && ![`${targetLayer}.ts`, 'operations.ts'].includes(inner.join('/')))
    return `use its public API, ${targetLayer}.ts or operations.ts`;
  return null;
}

/** The packages that would load before the first window shows its first page, besides those that must. */
function slowStarts(entries, mustLoad) {
  const loaded = new Set(entries);
  const found = [];
  // The loop also reaches the files that are added meanwhile.
  for (const file of loaded) {
    for (const { target, typeOnly, isLazy, isPackage } of importsOf(file)) {
      if (typeOnly || isLazy) continue;
      if (/\.tsx?$/.test(target)) loaded.add(target);
      if (isPackage && !target.endsWith('.css') && !mustLoad.includes(target))
        found.push(`${file} imports ${target}: every start would load it, so import it at its first use`);
    }
  }
  return found;
}

/** The folders of a side's features, in the order of its list. */
function featureList(side) {
  const text = readFileSync(join(top, side, 'features.ts'), 'utf8');
  const imports = text.matchAll(/import \{ (\w+) \} from '\.\/([\w-]+)\/feature\.tsx?'/g);
  const folders = new Map([...imports].map(([, name, folder]) => [name, folder]));
  const [, list] = text.replace(/\/\/.*/g, '').match(/export const features[^=]*= \[([^\]]*)\]/);
  return list.match(/\w+/g).map((name) => folders.get(name));
}

function sources(folder) {
  return readdirSync(join(top, folder), { recursive: true })
    .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
    .filter((file) => /\.tsx?$/.test(file));
}

function importsOf(file) {
  const statements = readFileSync(join(top, file), 'utf8').matchAll(
    /(?:^(?:import|export)\s+(type\s)?(?:[^'"`;]*?\sfrom\s+)?|\b(import)\(\s*)'((?!node:)[^']+)'/gm,
  );
  return [...statements].map(([, typeOnly, isLazy, from]) => {
    const isPackage = !/^[#.]/.test(from);
    const path = from.startsWith('.') ? relative(top, join(top, dirname(file), from)) : from.replace('#', '');
    const target = path.replaceAll('\\', '/');
    return { target, typeOnly: Boolean(typeOnly), isLazy: Boolean(isLazy), isPackage };
  });
}
