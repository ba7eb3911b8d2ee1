import { searchWords } from '#shared/text.ts';
import { type Database, sql } from '../../core/database.ts';

export interface NoticeSearch {
  view: keyof typeof views;
  q: string;
  sort: keyof typeof orders;
  descending: boolean;
}

const views = {
  new: sql`notice.read_at IS NULL`,
  important: sql`notice.status = 'important'`,
  unfiled: sql`file.patient_id IS NULL`,
  read: sql`notice.read_at IS NOT NULL`,
};

const orders = {
  date: sql`file.created_at`,
  title: sql`remove_diacritics(coalesce(nullif(file.title, ''), ltrim(file.regibox_titles, '["'), file.name))
    COLLATE NOCASE`,
  patient: sql`remove_diacritics(patient.surname || ' ' || patient.name) COLLATE NOCASE`,
  source: sql`file.source`,
};

const searched = sql`lower(remove_diacritics(concat_ws(' ', file.title, file.name, file.regibox_titles,
  file.description, patient.surname, patient.maiden_name, patient.name, patient.matricule)))`;

/** Returns the ids of a view's notices in order. The page then reads only the rows that it shows. */
export function findNotices(db: Database, { view, q, sort, descending }: NoticeSearch): number[] {
  const words = searchWords(q).slice(0, 10);
  const conditions = [views[view], ...words.map((word) => sql`instr(${searched}, ${word})`)];
  const direction = descending ? sql`DESC` : sql`ASC`;
  // As one JSON text, because making an object of each row would take longer than the query.
  return JSON.parse(
    db.value<string>`SELECT json_group_array(id) FROM (
      SELECT notice.id FROM files AS file INDEXED BY idx_files_root_date
      CROSS JOIN notifications AS notice ON notice.file_id = file.id
      LEFT JOIN patients AS patient ON patient.id = file.patient_id
      WHERE file.parent_id IS NULL AND ${sql.join(conditions, ' AND ')}
      ORDER BY ${orders[sort]} ${direction})`!,
  );
}
