/*
 * Checks what a workstation sends and passes it to the list worker, first for a preview and then
 * for the import. Both operations turn the scope into rules by the same function, so the decisions
 * meet the rules of the preview as long as the same scope is sent again. Nothing is kept here
 * between the two calls, which is why the decisions carry their persons along. The worker
 * compares, and importList writes the parts that it returns.
 */
import { z } from 'zod';
import type { DoctenaPerson } from '#shared/imports/doctena/persons.ts';
import { emptyPerson, type ListRow, type ListRules } from '#shared/imports/lists/person.ts';
import { listOf, oneOf, rowId, shortText, whole } from '../../core/calls/fields.ts';
import { requirePermission } from '../../core/calls/permission.ts';
import { operation } from '../../core/operation.ts';
import { askWorker, rawJsonAnswer } from '../../core/processes/worker.ts';
import { importList } from './background.ts';
import type { listTasks } from './lists.worker.ts';

/*
 * The same review and import for a workstation that has read the two files itself, and sends the persons.
 */

const needs = 'settings.access';
const long = { largeInput: true, seconds: 1800 } as const;

/**
 * A missing list becomes an empty one, so that later code can loop over it without asking.
 */
const texts = listOf(shortText, 1000).default([]);
/**
 * The plain text fields follow from emptyPerson: whatever is an empty string there is accepted
 * here, and null or nothing becomes an empty string. The cast is needed because Object.fromEntries
 * loses the names of the fields.
 */
const person = z.object({
  ...Object.fromEntries(
    Object.entries(emptyPerson)
      .filter(([, value]) => value === '')
      .map(([field]) => [field, shortText.nullish().transform((text) => text ?? '')]),
  ),
  birthDate: z.iso
    .date()
    .nullish()
    .transform((date) => date ?? null),
  phones: texts,
  emails: texts,
  birthDates: texts,
  bookedBirthDates: texts,
  bookedFor: texts,
  companions: texts,
  doctenaIds: texts,
  nameVariants: texts,
  emailFixes: listOf(z.object({ from: shortText, to: shortText }), 1000).default([]),
  foreignEmails: listOf(
    z.object({ email: shortText, reason: oneOf('desk', 'stranger', 'shared') }),
    1000,
  ).default([]),
  rowCount: whole.default(1),
  firstSeen: shortText.default(''),
  lastSeen: shortText.default(''),
  seen: z.boolean().default(true),
}) as unknown as z.ZodType<DoctenaPerson, unknown>;

/**
 * A missing or unknown scope counts as "all" and does not refuse the input.
 */
const scope = oneOf('all', 'email').catch('all');
/**
 * The scope "email" creates nobody, so a decision to create that is sent with it ends as a skip in
 * decideDoctena.
 */
const rulesFor = (of: 'all' | 'email'): ListRules => ({
  known: of === 'email' ? 'emails' : 'complete',
  groups: [],
  creates: of === 'all',
});

const decision = z.object({
  action: oneOf('update', 'create', 'skip'),
  patientId: rowId.nullish(),
  person,
  /** "certain", "chosen", or why the card may be the person's. */
  claim: shortText.default(''),
  index: whole,
});
export type DoctenaDecision = z.output<typeof decision>;

const compare = askWorker<typeof listTasks>('imports-lists');

export const doctenaOperations = {
  'preview-doctena-import': operation('POST patients-doctena-import-preview', {
    needs,
    ...long,
    input: { persons: listOf(person, 200_000), scope },
    async run({ persons, scope }, call) {
      requirePermission(call, 'patients.profile');
      const review = await compare.reviewDoctena(call.db.file, persons, rulesFor(scope));
      return rawJsonAnswer<{ ok: true; scope: typeof scope; rows: ListRow[] }>(review);
    },
  }),

  'apply-doctena-import': operation('POST patients-doctena-import-apply', {
    needs,
    ...long,
    input: { scope, decisions: listOf(decision, 200_000) },
    async run({ scope, decisions }, call) {
      requirePermission(call, 'patients.profile');
      const { doctor, db } = call;
      const rules = rulesFor(scope);
      const parts = await compare.decideDoctena(db.file, decisions, rules);
      const result = await importList(doctor, { kind: 'doctena', rules, parts });
      return { ok: true, ...result };
    },
  }),
};
