import type { ChangeKind } from '../core/events.ts';
import type { Feature } from '../core/feature.ts';
import { type HttpRoute, isLocal, type Operation, type Operations, operation } from '../core/operation.ts';
import { features } from '../features.ts';

type Merged<Manifests> = Manifests extends readonly [infer First, ...infer Rest]
  ? (First extends { operations: infer Own } ? Own : unknown) & Merged<Rest>
  : unknown;

const ofFeatures: Operations = Object.assign({}, ...features.map(({ operations }: Feature) => operations));

/** Every operation that windows and client workstations can call, by name. */
export const operations = {
  ...(ofFeatures as Merged<typeof features>),
  /** For each kind of change, the operations whose answers it invalidates. */
  'get-readers-of-changes': operation('desktop', { needs: 'nothing', run: readersOfChanges }),
};

const computerRoutes = new Map(
  Object.entries(ofFeatures).flatMap(([name, each]): [Operation, HttpRoute][] =>
    each.route === 'computer' ? [[each, `POST computer/${name}`]] : [],
  ),
);

/** Where the practice server, run as a service, lets its own computer's windows call an operation of the computer. */
export const routeInService = (operation: Operation): HttpRoute | undefined => computerRoutes.get(operation);

/** What the windows of the service's computer can call without a doctor. */
export const operationsForWindows: Operations = {
  ...ofFeatures,
  ...Object.fromEntries([...computerRoutes].map(([operation, route]) => [route, { ...operation, route }])),
};

function readersOfChanges() {
  const readers: Partial<Record<ChangeKind, { name: string; spansDoctors: boolean }[]>> = {};
  for (const [name, { reads = [], route, others }] of Object.entries(ofFeatures)) {
    const reader = { name, spansDoctors: isLocal(route) || !!others };
    const kinds = new Set([reads].flat());
    // What all doctors answer together depends on who asks: they refuse a stranger.
    if (isLocal(route) && others) kinds.add('session');
    for (const kind of kinds) readers[kind] = [...(readers[kind] ?? []), reader];
  }
  return readers;
}
