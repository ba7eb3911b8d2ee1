import { sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { ImportRecord } from '../source.ts';
import { stagedExport } from '../staging/staging.ts';
import { readPersonPlans, readPlanRequest } from './plan-store.ts';
import { choicesOf } from './request.ts';

const MOST = 500;

/** What the export has of a person, newest first, for somebody who must tell whose records they are. */
export function readPersonRecords(id: number): { at: string; kind: ImportRecord['kind']; text: string }[] {
  const staged = stagedExport();
  const [plan] = readPersonPlans(staged.db, sql`id = ${id}`, 1);
  const { request } = readPlanRequest(staged.db) ?? refuse('import_not_reviewed');
  if (!plan) refuse('not_found');
  const records = staged.source.records(staged, plan.person, choicesOf(request, plan.doctor));
  return [...records]
    .flatMap((record) =>
      record.kind === 'left-out' ? [] : [{ at: record.at, kind: record.kind, text: textOf(record) }],
    )
    .sort((one, other) => other.at.localeCompare(one.at))
    .slice(0, MOST);
}

function textOf(record: ImportRecord): string {
  switch (record.kind) {
    case 'visit':
      return record.texts.map(({ text }) => text).join('\n');
    case 'medicines':
      return record.lines.map(({ name, instructions }) => `${name} — ${instructions}`).join('\n');
    case 'chronic-list':
      return (record.versions.at(-1)?.lines ?? []).map(({ name }) => name).join('\n');
    case 'file':
      return record.title ?? record.file.name;
    case 'lab-result':
      return record.title ?? '';
    default:
      return record.text;
  }
}
