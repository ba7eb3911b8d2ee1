import type { ChangeKind } from '../core/events.ts';
import type { Feature } from '../core/feature.ts';
import { isLocal, type Operations, operation } from '../core/operation.ts';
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

function readersOfChanges() {
  const readers: Partial<Record<ChangeKind, { name: string; spansDoctors: boolean }[]>> = {};
  for (const [name, { reads = [], route, others }] of Object.entries(ofFeatures)) {
    const reader = { name, spansDoctors: isLocal(route) || others === true };
    for (const kind of [reads].flat()) readers[kind] = [...(readers[kind] ?? []), reader];
  }
  return readers;
}
