/*
 * Builds the operations of every document kind from its entry in `recordKinds` and the columns of
 * its layout. `operationsOf` wraps one kind's `formStore`, `bodyInput` makes the schema for its
 * add and update, and `kindOperations` merges the results into one object. The operation names are
 * put together at run time, where the compiler cannot follow them, so the mapped types at the end
 * state them again and must change with them.
 */
import { z } from 'zod';
import { type DocumentKind, documentKinds, typesOf } from '#shared/documents/kinds/kinds.ts';
import { type ColumnType, fieldOf } from '#shared/documents/pages/columns.ts';
import { type BodyOf, layoutOf, type StoredRow } from '#shared/documents/pages/row-of.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import * as field from '../core/calls/fields.ts';
import { type BaseInput, type Operation, type Operations, operation } from '../core/operation.ts';
import { byMatricule, byPatient, localTime, patientIdsOf } from '../record/record.ts';
import { type Changes, formStore, isSent, type SentBody } from './store.ts';

/**
 * `day` also takes an empty text. `digits` takes a whole number from 0, or a text of at most 13
 * digits with spaces among them: `1893 1201 05732` passes, a fourteenth digit fails, and an empty
 * text passes.
 */
const columnInputs: Record<ColumnType, z.ZodType> = {
  flag: field.flag,
  answer: field.flag,
  text: z.string().max(10_000),
  textOrEmpty: z.string().max(10_000),
  json: z.string().max(500_000),
  list: z.array(z.looseObject({})).max(500),
  day: localTime.or(z.literal('')),
  digits: z
    .int()
    .min(0)
    .or(z.string().regex(/^\s*(\d\s*){0,13}$/)),
};

/** The operations and routes of every kind that can be written, named after its row in the table of kinds. */
export const kindOperations = Object.assign(
  {},
  ...(Object.keys(documentKinds) as DocumentKind[]).map(operationsOf),
) as KindOperations;

function operationsOf(kind: DocumentKind): Operations {
  const { route, stem, isSentToCns, numberPrefix }: RecordKind = recordKinds[kind];
  const store = formStore(kind);
  const needs = 'patients.profile';
  const reads = 'record';
  const byId = { id: field.whole };
  const body = bodyInput(kind);
  const answerKey = layoutOf(kind)?.answerKey;
  // These fields are part of the add only, so an ordinary update has no input that marks a
  // certificate as sent.
  const sent = {
    identifiantExterneDocument: field.shortText.nullish(),
    sentAt: columnInputs.day.nullish(),
    cnsResponse: z.string().nullish(),
  };
  const types = typesOf(kind);
  // The later spread wins, so the type field is required here although `body` has it as optional.
  // A spread of `false` or `undefined` adds nothing.
  const added = {
    ...byPatient,
    ...body,
    ...(types && { [types.field]: field.filled }),
    ...(isSentToCns && sent),
  };
  return {
    [`add-${stem}-by-patient-id`]: operation(`POST ${route}/patient/:patientId`, {
      needs,
      once: true,
      ...(!answerKey && { status: 201 }),
      // The CNS's answer carries its signed PDFs.
      ...(isSentToCns && { largeInput: true }),
      input: added,
      run: (input, call) =>
        call.once(() => {
          // With an `answerKey` the result appears twice, for example `{ lastInsertRowId: 5,
          // changes: 1, orthoponieId: { lastInsertRowId: 5, changes: 1 } }`.
          const added = { lastInsertRowId: store.add(call, input.patientId, input as SentBody), changes: 1 };
          return answerKey ? { ...added, [answerKey]: added } : added;
        }),
    }),
    [`get-${stem}-by-patient-id`]: operation(`GET ${route}/patient/:patientId`, {
      needs,
      reads,
      input: byPatient,
      run: ({ patientId }, { db }) => store.list(db, [patientId]),
    }),
    [`get-${stem}-by-matricule`]: operation(`GET ${route}/by-matricule/:matricule`, {
      needs,
      reads,
      input: byMatricule,
      run: (identity, { db }) => store.list(db, patientIdsOf(db, identity)),
    }),
    [`get-${stem}`]: operation(`GET ${route}/:id`, {
      needs,
      reads,
      input: byId,
      run: ({ id }, { db }) => store.get(db, id),
    }),
    [`update-${stem}`]: operation(`PUT ${route}/:id`, {
      needs,
      input: { ...byId, ...body },
      stored: ({ id }, { db }) => store.get(db, id),
      // The id is split off, so the store receives form fields only. A row that may not change
      // gives a count of 0.
      run: ({ id, ...input }, call) => store.update(call, id, input),
    }),
    [`delete-${stem}`]: operation(`DELETE ${route}/:id`, {
      needs,
      input: byId,
      run: ({ id }, call) => store.remove(call, id),
    }),
    ...(numberPrefix && {
      [`get-${stem}-next-id`]: operation(`GET ${route}/next-id`, {
        needs,
        reads,
        run: (_, { db }) => store.nextId(db),
      }),
    }),
    ...(isSentToCns && {
      [`get-sent-${route}`]: operation(`GET ${route}/patient/:patientId/sent`, {
        needs,
        reads,
        input: byPatient,
        run: ({ patientId }, { db }) => store.list(db, [patientId]).filter(isSent),
      }),
    }),
  };
}

/** The schema of a kind's add and update. */
export const documentBody = <Kind extends DocumentKind>(kind: Kind) =>
  z.object(bodyInput(kind)) as unknown as z.ZodType<BodyOf<Kind>, BodyOf<Kind>>;

/**
 * A kind without a layout keeps its whole form in `data`, whose fields are not checked one by one
 * here. For the others, each column yields an input under its form field name, and under the
 * column name too where the layout accepts that. `created_at` is added by hand as a `day`.
 */
function bodyInput(kind: DocumentKind): Record<never, never> {
  const layout = layoutOf(kind);
  if (!layout) {
    const types = typesOf(kind);
    return {
      createdAt: columnInputs.day.nullish(),
      ...(types && { [types.field]: field.filled.nullish() }),
      data: z.looseObject({}).nullish(),
    };
  }
  return Object.fromEntries(
    Object.entries({ created_at: 'day', ...layout.columns, ...layout.packed?.fields } as const).flatMap(
      ([column, type]) =>
        [fieldOf(layout, column), ...(layout.acceptsColumnNames ? [column] : [])].map((name) => [
          name,
          columnInputs[type].nullish(),
        ]),
    ),
  );
}

type Kinds = typeof recordKinds;
/**
 * Maps each kind to itself or to `never`; the index at the end turns that into a union, from which
 * `never` disappears.
 */
type CnsKind = {
  [Kind in DocumentKind]: Kinds[Kind] extends { isSentToCns: true } ? Kind : never;
}[DocumentKind];
type NumberedKind = {
  [Kind in DocumentKind]: Kinds[Kind] extends { numberPrefix: string } ? Kind : never;
}[DocumentKind];
type Stem<Kind extends DocumentKind> = Kinds[Kind]['stem'];

/**
 * `-?` makes every key of the schema present, while `ZodOptional` lets its value be left out.
 */
type Input<Body> = { [Field in keyof Body]-?: z.ZodOptional<z.ZodType<Body[Field], Body[Field]>> };
type ById = { id: typeof field.whole };
/**
 * An intersection with `unknown` changes nothing, so kinds that are not sent keep their plain
 * body.
 */
type AddInput<Kind extends DocumentKind> = typeof byPatient &
  Input<BodyOf<Kind> & (Kind extends CnsKind ? SentBody : unknown)>;
type Added = { lastInsertRowId: number; changes: number };

/**
 * One mapped type covers one name pattern, hence the intersection. `NumberedKind` and `CnsKind`
 * repeat the run-time conditions on `numberPrefix` and `isSentToCns`, so an operation that is not
 * built has no type either.
 */
type KindOperations = {
  [Kind in NumberedKind as `get-${Stem<Kind>}-next-id`]: Operation<Record<never, never>, number>;
} & {
  [Kind in DocumentKind as `add-${Stem<Kind>}-by-patient-id`]: Operation<AddInput<Kind>, Added>;
} & {
  [Kind in DocumentKind as `get-${Stem<Kind>}-by-patient-id`]: Operation<typeof byPatient, StoredRow<Kind>[]>;
} & {
  [Kind in CnsKind as `get-sent-${Kinds[Kind]['route']}`]: Operation<typeof byPatient, StoredRow<Kind>[]>;
} & {
  [Kind in DocumentKind as `get-${Stem<Kind>}-by-matricule`]: Operation<
    typeof byMatricule,
    StoredRow<Kind>[]
  >;
} & { [Kind in DocumentKind as `get-${Stem<Kind>}`]: Operation<ById, StoredRow<Kind> | null> } & {
  [Kind in DocumentKind as `update-${Stem<Kind>}`]: Operation<
    ById & Input<BodyOf<Kind>> & BaseInput,
    Changes
  >;
} & { [Kind in DocumentKind as `delete-${Stem<Kind>}`]: Operation<ById, Changes> };
