import { readResource } from '#backend/core/files/resources.ts';
import type { SecureStorage } from '#desktop/desktop.ts';
import { type Database, insert, listTableColumns, sql } from '../../core/database.ts';

/**
 * One numbered change of the schema. It runs once on every database, inside the transaction of the whole run;
 * a step that throws undoes the run. A step that was released is never changed, moved or removed.
 */
export type Step = (db: Database, context: MigrationContext) => void;

/** What a step may use beside its database. */
export interface MigrationContext {
  /** The running release. */
  version: string;
  /** Reports an error that didn't stop the migration, if the doctor allows reports. */
  report(error: unknown, type: string): void;
  secure: Pick<SecureStorage, 'encrypt' | 'decrypt'>;
  /** On a client installation, sets the language and the referral to their defaults if they are unset. */
  completeClientSettings(): void;
  storedDocuments: StoredDocuments;
}

/** The paths of a doctor's stored documents. Each function returns null if no path can be formed. */
export interface StoredDocuments {
  /** By the document's uuid, as 32 hexadecimal digits. */
  path(uuid: string, extension: string): string | null;
  /** By patient, as early releases stored them. */
  earlierPath(patientId: number, fileId: number, type: string): string | null;
}

/** A step that runs plain SQL. */
export function script(text: string): Step {
  return (db) => db.script(text);
}

/** Creates the table of one kind of record document, with an index on the patient. */
export function recordTable(table: string, columns: string): Step {
  return script(`
    CREATE TABLE IF NOT EXISTS ${table} (
      id INTEGER PRIMARY KEY AUTOINCREMENT, patient_id INTEGER NOT NULL, ${columns}
    );
    CREATE INDEX IF NOT EXISTS idx_${table}_patient_id ON ${table} (patient_id);
  `);
}

export function inOrder(...steps: readonly Step[]): Step {
  return (db, context) => {
    for (const step of steps) step(db, context);
  };
}

/** Wraps an optional step: if it fails, only it is rolled back, and the error is logged and reported. */
export function tolerant(step: Step, message = 'migration error', type = 'migration'): Step {
  return (db, context) => {
    try {
      db.transaction(() => step(db, context));
    } catch (error) {
      // On a disk error SQLite may roll back the whole transaction; later steps would then commit without the earlier
      // ones.
      if (!db.connection.inTransaction || (error as { code?: string }).code === 'SQLITE_FULL') throw error;
      console.error(message, error);
      context.report(error, type);
    }
  };
}

/**
 * Adds the columns that the table lacks: `{ column: 'TEXT DEFAULT NULL' }`. Does nothing if there is no such table.
 */
export function addColumns(table: string, columns: Readonly<Record<string, string>>): Step {
  return (db) => {
    const present = listTableColumns(db, table);
    if (present.length === 0) return;
    const additions = Object.entries(columns)
      .filter(([column]) => !present.includes(column))
      .map(([column, declaration]) => `${column} ${declaration}`);
    if (additions.length === 0) return;
    if (isBeingMade(db)) makeAnew(db, table, additions);
    else db.script(additions.map((addition) => `ALTER TABLE ${table} ADD COLUMN ${addition};`).join('\n'));
  };
}

/** A new database gets its doctor's row only after the last step. */
function isBeingMade(db: Database): boolean {
  return !db.value`SELECT 1 FROM doctors LIMIT 1`;
}

/**
 * SQLite re-parses the whole schema after each ALTER TABLE, and a new database would run hundreds of them. So the table
 * is recreated with the same definition that they would give it.
 */
function makeAnew(db: Database, table: string, additions: string[]): void {
  const name = sql.named(table);
  const rows = db.all<Record<string, string | number | null>>`SELECT * FROM ${name}`;
  const [definition = '', ...indexesAndTriggers] = db.all<{ sql: string }>`
      SELECT sql FROM sqlite_schema WHERE tbl_name = ${table} AND sql IS NOT NULL ORDER BY type = 'table' DESC`.map(
    (object) => object.sql,
  );
  const altered = definition.replace(endOfColumns, (end) => `, ${additions.join(', ')}${end}`);
  db.script(`DROP TABLE ${table}; ${altered}`);
  for (const row of rows) insert(db, table, row);
  db.script(indexesAndTriggers.join(';'));
}

/** The first constraint of the table itself, or else the bracket that closes its definition. */
const endOfColumns = /,\s*(?:CONSTRAINT|PRIMARY KEY|UNIQUE|CHECK|FOREIGN KEY)\b|\)[^)]*$/i;

/** Denies a permission to all existing users. Users created later get the default list. */
export function denyPermission(key: string, { exceptAdministrators = false } = {}): Step {
  return (db) => {
    const users = db.all<{ id: number; denied_permissions: string | null }>`
      SELECT id, denied_permissions FROM users WHERE NOT (${exceptAdministrators} AND is_admin IS 1)`;
    for (const { id, denied_permissions } of users) {
      const denied = textsOf(denied_permissions);
      if (denied.includes(key)) continue;
      db.run`UPDATE users SET denied_permissions = ${JSON.stringify([...denied, key])} WHERE id = ${id}`;
    }
  };
}

function textsOf(json: string | null): string[] {
  try {
    const list: unknown = JSON.parse(json ?? '[]');
    return Array.isArray(list) ? list.filter((entry) => typeof entry === 'string') : [];
  } catch {
    return [];
  }
}

/** A checkbox under an agreement. All required ones must be ticked before it can be accepted. */
export interface AgreementCheckbox {
  id: string;
  label: string;
  required: true;
  /** Can be ticked once the text has been scrolled to its end. */
  enableAfterScroll?: true;
  /** Can be ticked once this other box is. */
  dependsOn?: string;
  section?: string;
}

export interface Agreement {
  type: string;
  version: number;
  /** The text, an HTML file of `resources/`. */
  file: string;
  checkboxes: readonly AgreementCheckbox[];
  /** Whoever accepted the version before this one isn't asked again. */
  keepsSignedPrevious?: true;
}

/** The single box under a text that is accepted as a whole. */
export function acceptance(label: string): AgreementCheckbox[] {
  return [{ id: 'acceptation', label, required: true, enableAfterScroll: true }];
}

/** Offers an agreement, unless the database has this version of it, or a later one, already. */
export function storeAgreement({ type, version, file, checkboxes, keepsSignedPrevious }: Agreement): Step {
  return (db) => {
    const text = readResource(file);
    const signedEnough = keepsSignedPrevious ? version - 1 : version;
    db.run`
      INSERT INTO user_agreement (text, version, created_at, type, document_config)
      SELECT ${text}, ${version}, datetime('now'), ${type}, ${JSON.stringify({ checkboxes })}
      WHERE NOT EXISTS (
        SELECT 1 FROM user_agreement
        WHERE type = ${type} AND (version >= ${version} OR accepted_at IS NOT NULL AND version >= ${signedEnough})
      )`;
  };
}

/** Updates the text of an agreement that hasn't been accepted yet. */
export function renewAgreement(type: string, version: number, file: string): Step {
  return (db) => {
    db.run`
      UPDATE user_agreement SET text = ${readResource(file)}
      WHERE type = ${type} AND version = ${version} AND accepted_at IS NULL`;
  };
}

/**
 * Reads a print template and embeds it in the shared sheet: its title and styles go into the head, the rest into the
 * body.
 */
export function readTemplate(file: string): string {
  const [head = '', body = ''] = readResource(file).split(/(?<=<\/style>\n)/);
  return readResource('templates/sheet.html')
    .replace('<!--head-->\n', () => head)
    .replace('<!--body-->\n', () => body);
}

/** Adds a printed document to the list of templates, with the file as its text. */
export function storeTemplate(
  name: string,
  type: 'estimation' | 'invoice' | 'ordonnance',
  file: string,
): Step {
  return inOrder(
    (db) => {
      db.run`INSERT OR IGNORE INTO templates (name, type) VALUES (${name}, ${type})`;
    },
    renewTemplate(name, file),
  );
}

/** Stores the file as the current version of a print template, unless it already is. */
export function renewTemplate(name: string, file: string): Step {
  return (db) => {
    const html = readTemplate(file);
    const current = db.value<string>`
      SELECT html FROM template_history WHERE template_name = ${name} ORDER BY updated_at DESC, id DESC LIMIT 1`;
    if (current === html) return;
    db.run`INSERT INTO template_history (template_name, html) VALUES (${name}, ${html})`;
  };
}
