/*
 * Stores the three kinds of prescription templates and builds the same four operations for each:
 * list, add, update and delete. A table map says where a kind lives and whether it has lines; a
 * text has none and keeps its content in its own row. Adds and updates both go through
 * saveTemplate, which asks the kind for its content inside the transaction, writes the row,
 * replaces the lines if they were given and announces the change. The import of texts uses the
 * same path, with one transaction around the whole batch.
 */
import { z } from 'zod';
import type {
  AnalysesTemplateRow,
  MedicationsTemplateRow,
  TemplateKind,
  TextTemplate,
} from '#shared/prescriptions/templates.ts';
import * as field from '../core/calls/fields.ts';
import { type Database, type DoctorData, type Sql, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { medicationBlock, medicationJoins } from '../record/record.ts';
import { type LineTable, replaceLines } from './lines.ts';
import { lineColumns, pairIdsOf } from './medication-lists.ts';

/**
 * parentColumn holds the template's id and itemColumn what the line stands for: a pair of medicine
 * and instruction, or a lab code. The settings also go through this map when a category is
 * deleted, so a new kind needs its entry here.
 */
export const templateTables: Record<TemplateKind, { table: string; lines?: LineTable }> = {
  text: { table: 'texts_templates' },
  medicaments: {
    table: 'medications_list_templates',
    lines: {
      table: 'medication_details_templates',
      parentColumn: 'medication_list_template_id',
      itemColumn: 'medication_instruction_id',
    },
  },
  analyses: {
    table: 'analyses_list_templates',
    lines: {
      table: 'analyse_details_templates',
      parentColumn: 'analyse_list_template_id',
      itemColumn: 'cns_code_id',
    },
  },
};

interface TemplateBody {
  /** Without it, a template is added. */
  id?: number;
  name: string;
  /**
   * Written on every save, so an update has to send the category again to keep it.
   */
  categoryId?: number | null;
}

interface Content {
  /** Further assignments, each after a comma. */
  columns?: Sql;
  /** Without them, the lines stay. */
  itemIds?: readonly (number | null | undefined)[];
}

/** Returns the template's id. `contentOf` runs in the transaction, since it may register medicines. */
export function saveTemplate(
  { db, doctor }: DoctorData,
  kind: TemplateKind,
  body: TemplateBody,
  contentOf: () => Content,
): number {
  // A new template is first inserted with its name alone, and the UPDATE then fills in the rest. A
  // kind thus states its columns once, as assignments, for adds and updates alike.
  const { table, lines } = templateTables[kind];
  return db.transaction(() => {
    const { columns = sql.none, itemIds } = contentOf();
    const id = body.id ?? db.run`INSERT INTO ${sql.named(table)} (name) VALUES (${body.name})`.id;
    const { changes } = db.run`UPDATE ${sql.named(table)}
      SET name = ${body.name}, template_category_id = ${body.categoryId} ${columns} WHERE id = ${id}`;
    // No changed row means that the given id doesn't exist. The refusal rolls back the
    // transaction, along with any medicines that contentOf has registered in it.
    if (!changes) refuse('prescription_template_missing');
    // An empty array does count as given and removes the lines; only undefined keeps them.
    if (lines && itemIds) replaceLines(db, lines, id, itemIds);
    announce('prescriptionTemplates', doctor);
    return id;
  });
}

export interface ImportedTextTemplate {
  name: string;
  text: string;
  /** The name of its category, which is added if there is none. */
  category: string | null;
}

/** Adds the texts that aren't there yet under the same name. Returns how many. */
export function addTextTemplates(here: DoctorData, templates: readonly ImportedTextTemplate[]): number {
  const { db } = here;
  return db.transaction(() => {
    let added = 0;
    for (const { name, text, category } of templates) {
      // Name and text must both match exactly, so the same name with another text is added. The
      // query also sees what this loop has added, so a template that occurs twice in the import is
      // stored once.
      if (db.value`SELECT 1 FROM texts_templates WHERE name = ${name} AND text = ${text}`) continue;
      // Comes after the skip, so a text that is already there doesn't create a category. A null or
      // empty category name leaves the template without one.
      const categoryId = category && textCategory(db, category);
      saveTemplate(here, 'text', { name, categoryId: categoryId || null }, () => ({
        columns: sql`, text = ${text}`,
      }));
      added++;
    }
    return added;
  });
}

/** The category of that name, whatever its case, or a new one. */
const textCategory = (db: Database, name: string): number =>
  db.value<number>`SELECT id FROM settings_interface_template_categories
    WHERE name = ${name} COLLATE NOCASE AND template_type_id = 0` ??
  db.run`INSERT INTO settings_interface_template_categories (template_type_id, name) VALUES (0, ${name})`.id;

const needs = 'patients.profile';

/**
 * The kinds differ in their input shape, their list query and the way a body becomes columns or
 * line items; the rest is shared. The list may return several rows for one template, which is why
 * idOf has to tell whose row it is.
 */
function templateOperationsOf<Row, Shape extends z.ZodRawShape>(
  kind: TemplateKind,
  shape: Shape,
  list: (db: Database) => Row[],
  /** The template that a row belongs to. */
  idOf: (row: Row) => number,
  contentOf: (here: DoctorData, body: z.output<z.ZodObject<Shape>>) => Content,
) {
  // Other programs know the route in this spelling.
  const route = `presciption-templates/${kind}`;
  // The shared fields come last, so a kind's shape can't replace the rule that a name must be
  // filled.
  const input = { ...shape, name: field.filled, categoryId: field.rowId.nullish() };
  // The generic shape hides the fields from the compiler, hence the casts. They hold because the
  // body has been parsed with the input above.
  const save = (body: unknown, call: DoctorData) =>
    saveTemplate(call, kind, body as TemplateBody, () =>
      contentOf(call, body as z.output<z.ZodObject<Shape>>),
    );
  return {
    get: operation(`GET ${route}`, { needs, reads: 'prescriptionTemplates', run: (_, { db }) => list(db) }),
    add: operation(`POST ${route}`, {
      needs,
      once: true,
      input,
      // Only the add goes through call.once: a repeated insert would make a second template,
      // whereas a repeated update writes the same values again.
      run: (body, call) => call.once(() => save(body, call)),
    }),
    update: operation(`PUT ${route}/:id`, {
      needs,
      input: { ...input, id: field.rowId },
      // The rows of one template, as the list returns them.
      stored(body, { db }) {
        // Filters the full list instead of running a query of its own, so the rows have exactly
        // the form that the list returns.
        const rows = list(db).filter((row) => idOf(row) === (body as TemplateBody).id);
        return rows.length ? rows : undefined;
      },
      run(body, call) {
        save(body, call);
        return { success: true };
      },
    }),
    remove: operation(`DELETE ${route}/:id`, {
      needs,
      input: { id: field.rowId },
      run: ({ id }, { db, doctor }) =>
        db.transaction(() => {
          const { table, lines } = templateTables[kind];
          // Replacing the lines with nothing deletes them, and it comes before the template's own
          // row goes. An unknown id isn't refused here but answers with 0 changes.
          if (lines) replaceLines(db, lines, id, []);
          announce('prescriptionTemplates', doctor);
          return { changes: db.run`DELETE FROM ${sql.named(table)} WHERE id = ${id}`.changes };
        }),
    }),
  };
}

/**
 * An update that leaves out withoutCheckboxes sets it to false, since the default is filled in
 * before the save.
 */
const text = templateOperationsOf(
  'text',
  { text: z.string(), withoutCheckboxes: field.flag.default(false) },
  (db) => db.all<TextTemplate>`SELECT * FROM texts_templates ORDER BY lower(name), id`,
  ({ id }) => id,
  (_, body) => ({ columns: sql`, text = ${body.text}, without_checkboxes = ${body.withoutCheckboxes}` }),
);

/**
 * Returns one row per line. Sorting by list.id after the name keeps two templates of the same name
 * apart, and line.id keeps the lines in the order they were stored. Turning blocks into pair ids
 * may register medicines, so it has to stay within the save's transaction.
 */
const medicaments = templateOperationsOf(
  'medicaments',
  { blocks: z.array(medicationBlock).optional() },
  (db) => db.all<MedicationsTemplateRow>`SELECT ${lineColumns}, list.id AS medication_list_id,
      list.name AS medication_list_name, template_category_id AS medication_template_category_id
    FROM medications_list_templates AS list
    JOIN medication_details_templates AS line ON medication_list_template_id = list.id ${medicationJoins}
    WHERE instruction.id IS NOT NULL ORDER BY lower(list.name), list.id, line.id`,
  (row) => row.medication_list_id,
  (here, { blocks }) => ({ itemIds: blocks && pairIdsOf(here, blocks) }),
);

/**
 * A block needs at least one of the two ids, and code_id is preferred: a null code_id with
 * cnsCodeId 7 gives 7. The left join keeps a line whose code isn't in the official table, with an
 * empty code and label.
 */
const analyses = templateOperationsOf(
  'analyses',
  // A line is named as the composer has it, or as the list returned it.
  {
    blocks: z
      .array(
        z
          .object({ cnsCodeId: field.whole.nullish(), code_id: field.whole.nullish() })
          .refine((block) => block.code_id || block.cnsCodeId),
      )
      .optional(),
  },
  (db) => db.all<AnalysesTemplateRow>`SELECT line.id AS analyse_details_id, list.id AS analyse_list_id,
      list.name AS analyse_list_name, template_category_id AS analyse_template_category_id, cns_code_id AS code_id,
      code, label, printf('%s %s %s %s', code, label, info0, info1) AS "desc"
    FROM analyses_list_templates AS list
    JOIN analyse_details_templates AS line ON analyse_list_template_id = list.id
    LEFT JOIN cns_codes_official AS test ON test.id = cns_code_id ORDER BY lower(list.name), list.id, line.id`,
  (row) => row.analyse_list_id,
  (_, { blocks }) => ({ itemIds: blocks?.map((block) => block.code_id ?? block.cnsCodeId) }),
);

/**
 * Callers ask for the operations by these keys, so a key can't be renamed here alone.
 */
export const templateOperations = {
  'get-prescription-template-text': text.get,
  'add-prescription-template-text': text.add,
  'update-prescription-template-text': text.update,
  'delete-prescription-template-text': text.remove,
  'get-prescription-template-medicaments': medicaments.get,
  'add-prescription-template-medicaments': medicaments.add,
  'update-prescription-template-medicaments': medicaments.update,
  'delete-prescription-template-medicaments': medicaments.remove,
  'get-prescription-template-analyses': analyses.get,
  'add-prescription-template-analyses': analyses.add,
  'update-prescription-template-analyses': analyses.update,
  'delete-prescription-template-analyses': analyses.remove,
};
