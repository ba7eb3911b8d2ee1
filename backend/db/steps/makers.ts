import { readResource } from '#backend/core/resources.ts';
import type { SecureStorage } from '#desktop/desktop.ts';
import { Database, listTableColumns, sql } from '../../core/database.ts';

/**
 * One numbered change of the schema. It runs once on every database, inside the transaction of the whole run;
 * a step that throws undoes the run. A step that was released is never changed, moved or removed.
 */
export type Step = (db: Database, surroundings: MigrationContext) => void;

/** What a step may use beside its database. */
export interface MigrationContext {
  /** The running release. */
  version: string;
  /** Tells the error service of a fault that didn't stop the run, as far as the doctor allows reports. */
  report(error: unknown, type: string): void;
  secure: Pick<SecureStorage, 'encrypt' | 'decrypt'>;
  /** On a client installation, gives the language and the referral their first value where they have none. */
  completeClientSettings(): void;
  storedDocuments: StoredDocuments;
}

/** Where the bytes of a doctor's documents lie; nothing when no path can be formed. */
export interface StoredDocuments {
  /** By the document's uuid, as 32 hexadecimal digits. */
  path(uuid: string, extension: string): string | null;
  /** By patient, as early releases kept them. */
  earlierPath(patientId: number, fileId: number, type: string): string | null;
}

/** SQL as it stands. */
export function script(text: string): Step {
  return (db) => db.script(text);
}

/** The table of one kind of record document: each patient's documents are found by index. */
export function recordTable(table: string, columns: string): Step {
  return script(`
    CREATE TABLE IF NOT EXISTS ${table} (
      id INTEGER PRIMARY KEY AUTOINCREMENT, patient_id INTEGER NOT NULL, ${columns}
    );
    CREATE INDEX IF NOT EXISTS idx_${table}_patient_id ON ${table} (patient_id);
  `);
}

export function inOrder(...steps: readonly Step[]): Step {
  return (db, surroundings) => {
    for (const step of steps) step(db, surroundings);
  };
}

/** A part that the run can do without: when it fails it is undone alone, logged and reported. */
export function tolerant(step: Step, message = 'migration error', type = 'migration'): Step {
  return (db, surroundings) => {
    try {
      db.transaction(() => step(db, surroundings));
    } catch (error) {
      // SQLite may answer a failing disk by undoing the whole run: later steps would be kept without the earlier ones.
      if (!db.connection.inTransaction || (error as { code?: string }).code === 'SQLITE_FULL') throw error;
      console.error(message, error);
      surroundings.report(error, type);
    }
  };
}

/** Adds the columns that the table lacks: `{ column: 'TEXT DEFAULT NULL' }`. Nothing when there is no such table. */
export function addColumns(table: string, columns: Readonly<Record<string, string>>): Step {
  return (db) => {
    const present = listTableColumns(db, table);
    if (present.length === 0) return;
    const additions = Object.entries(columns)
      .filter(([column]) => !present.includes(column))
      .map(([column, declaration]) => `ALTER TABLE ${table} ADD COLUMN ${column} ${declaration};`)
      .join('\n');
    if (additions && isBeingMade(db)) makeAnew(db, table, additions);
    else db.script(additions);
  };
}

/** The doctor enters his new database after the last step. */
function isBeingMade(db: Database): boolean {
  return !db.value`SELECT 1 FROM doctors LIMIT 1`;
}

/**
 * SQLite reads the whole schema again after each ALTER TABLE, and a new database would see hundreds of them.
 * So the table's definition is altered in a database of its own, and the table made anew from it.
 */
function makeAnew(db: Database, table: string, additions: string): void {
  const name = sql.named(table);
  const rows = db.all<Record<string, string | number | null>>`SELECT * FROM ${name}`;
  const [definition, ...indexesAndTriggers] = db.all<{ sql: string }>`
      SELECT sql FROM sqlite_schema WHERE tbl_name = ${table} AND sql IS NOT NULL ORDER BY type = 'table' DESC`.map(
    (object) => object.sql,
  );

  const workshop = new Database(':memory:');
  workshop.script(`${definition};${additions}`);
  const altered = workshop.value<string>`SELECT sql FROM sqlite_schema WHERE name = ${table}`;
  workshop.close();

  db.script(`DROP TABLE ${table}; ${altered}`);
  for (const row of rows) {
    const columns = sql.join(Object.keys(row).map(sql.named), ', ');
    const values = sql.join(
      Object.values(row).map((value) => sql`${value}`),
      ', ',
    );
    db.run`INSERT INTO ${name} (${columns}) VALUES (${values})`;
  }
  db.script(indexesAndTriggers.join(';'));
}

/** Denies a permission to everyone who is a user by now; users created later get their own start list. */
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

/** A box under an agreement; all required ones must be ticked before it can be accepted. */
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

/** Gives an agreement its current text, where it waits to be accepted. */
export function renewAgreement(type: string, version: number, file: string): Step {
  return (db) => {
    db.run`
      UPDATE user_agreement SET text = ${readResource(file)}
      WHERE type = ${type} AND version = ${version} AND accepted_at IS NULL`;
  };
}

/** A printed document on the sheet that all of them share: its title and own rules go to the head, the rest on the paper. */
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

/** Makes the file's text the current one of a printed document, unless it is already. */
export function renewTemplate(name: string, file: string): Step {
  return (db) => {
    const html = readTemplate(file);
    const current = db.value<string>`
      SELECT html FROM template_history WHERE template_name = ${name} ORDER BY updated_at DESC, id DESC LIMIT 1`;
    if (current === html) return;
    db.run`INSERT INTO template_history (template_name, html) VALUES (${name}, ${html})`;
  };
}
