import { expect, test } from 'vitest';
import type { Feature } from '../core/feature.ts';
import { features } from '../features.ts';

const manifests: readonly Feature[] = features;
const operations = manifests.flatMap(({ operations = {} }) => Object.entries(operations));

test.each([
  ['operation name', operations.map(([name]) => name)],
  // Two routes that differ only in the names of their parameters are the same route.
  ['route', operations.flatMap(([, { route }]) => (route === 'local' ? [] : route.replace(/:\w+/g, ':')))],
  ['kind of change', manifests.flatMap(({ changes = [] }) => changes)],
  ['outbox task', manifests.flatMap(({ outbox = [] }) => outbox.map(({ kind }) => kind))],
  ['job', manifests.flatMap(({ jobs = [] }) => jobs.map(({ name }) => name))],
])('no %s is declared twice', (_, names) => {
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
});
