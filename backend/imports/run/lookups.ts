import { readIcd10Code } from '#shared/records/icd10.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import { icd10Labels } from '../../reference/reference.ts';
import type { FixedText, VisitText } from '../source.ts';

/** The types of a visit's texts that every database has. */
const visitTypes: Readonly<Record<Exclude<VisitText, 'icd10'>, number>> = {
  reason: 1,
  examination: 2,
  diagnosis: 3,
  measures: 4,
  treatment: 5,
};
const fixedTypes: Readonly<Record<Exclude<FixedText, 'vaccinations'>, number>> = {
  problems: 1,
  allergies: 3,
  antecedents: 4,
};

/** What a doctor's database calls the things of an export, looked up once for a run. */
export class Lookups {
  readonly #icd10Type: number | undefined;
  #labels: Map<string, string> | undefined;

  constructor(db: Database) {
    this.#icd10Type =
      db.value<number>`SELECT min(id) FROM consultation_data_types WHERE is_icd10 = 1` ?? undefined;
  }

  /** A visit's texts by type. Codes without a place of their own follow the diagnosis. */
  visitData(texts: readonly { type: VisitText; text: string }[]): Record<string, string> {
    const data: Record<string, string> = {};
    for (const { type, text } of texts) {
      if (type !== 'icd10') data[visitTypes[type]] = text;
      else if (this.#icd10Type) data[this.#icd10Type] = this.#codeLines(text);
    }
    const codes = this.#icd10Type ? undefined : texts.find(({ type }) => type === 'icd10')?.text;
    if (codes) {
      const line = `CIM-10 : ${codes.split(/\s+/).join(', ')}`;
      data[visitTypes.diagnosis] = [data[visitTypes.diagnosis], line].filter(Boolean).join('\n');
    }
    return data;
  }

  #codeLines(codes: string): string {
    this.#labels ??= icd10Labels();
    const known = new Set(
      codes
        .split(/[\s,;]+/)
        .filter(Boolean)
        .map((code) => readIcd10Code(code) ?? code),
    );
    return [...known].map((code) => `${code} ${this.#labels!.get(code) ?? ''}`.trim()).join('\n');
  }
}

/** Vaccinations have no place in every database, so the first import makes one. */
export function fixedTypeOf(db: Database, type: FixedText | number): number {
  if (typeof type === 'number') return type;
  if (type !== 'vaccinations') return fixedTypes[type];
  const types = db.all<{ id: number; name: string }>`SELECT id, name FROM fixed_data_types ORDER BY id`;
  return (
    types.find(({ name }) => fold(name).includes('vaccin'))?.id ??
    db.run`INSERT INTO fixed_data_types (name, position)
      SELECT 'Vaccinations', coalesce(max(position), 0) + 1 FROM fixed_data_types`.id
  );
}
