import type { Database } from '../core/database.ts';

/** Returns the title, name and surname of the database's doctor, such as "Dr Marie Weber", without repeated words. */
export function doctorDisplayName(db: Database): string | null {
  const row = db.get<{ title: string; name: string; surname: string }>`
    SELECT title, name, surname FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1`;
  const words = row ? `${row.title} ${row.name} ${row.surname}`.split(/\s+/).filter(Boolean) : [];
  const lower = words.map((word) => word.toLowerCase());
  return words.filter((_, index) => lower.indexOf(lower[index]!) === index).join(' ') || null;
}
