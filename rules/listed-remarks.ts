/*
 * Applies the remarks that were loaded as data rather than written as rules. `manualRemarks`
 * gathers those of kind `text` for the user to judge, with the codes present that they concern.
 * `listedRuleFindings` evaluates the other kinds through `findingsOf` and fills in the severity,
 * message, reference and page that a finding doesn't set itself.
 */
import type { NomenclatureEntry, RuleFinding, RuleRow } from './types.ts';

/**
 * A remark that was loaded with the nomenclature: a text that the user reads, or one of three simple rules.
 * resources/nomenclature/README.md tells how to list them.
 */
export interface ListedRemark extends Pick<NomenclatureEntry, 'doc' | 'ch' | 'se' | 'ss' | 'page'> {
  kind: 'text' | 'assistance-none' | 'non-cumul' | 'requires';
  /** Without codes, the remark concerns all acts of its place. */
  codes: string[];
  requires: string[];
  text: string;
}

/** A remark that the automatic check can't judge, and the codes that it concerns. */
export interface ManualRemarkNote {
  scope: string;
  codes: string[];
  page?: number;
  text: string;
}

type Rows = readonly Pick<RuleRow, 'code' | 'suffixes'>[];

export function manualRemarks(
  remarks: readonly ListedRemark[],
  acts: Record<string, NomenclatureEntry>,
  rows: Rows,
): ManualRemarkNote[] {
  // A code billed on several rows is named once in a note.
  const present = [...new Set(rows.map(({ code }) => code))];
  return remarks.flatMap((remark) => {
    const concerned = present.filter((code) =>
      remark.codes.length
        ? remark.codes.includes(code)
        : Object.hasOwn(acts, code) && standsIn(acts[code]!, remark),
    );
    if (remark.kind !== 'text' || !concerned.length) return [];
    return { scope: scopeOf(remark), codes: concerned, page: remark.page, text: remark.text };
  });
}

/**
 * A level that the remark leaves out matches any act, so a remark with only a chapter covers all
 * its sections.
 */
const standsIn = (act: NomenclatureEntry, place: ListedRemark) =>
  (['doc', 'ch', 'se', 'ss'] as const).every((level) => !place[level] || place[level] === act[level]);

const scopeOf = ({ ss, se, ch }: ListedRemark) => ss ?? se ?? ch ?? '';

export function listedRuleFindings(
  remarks: readonly ListedRemark[],
  rows: Rows,
): Omit<RuleFinding, 'level'>[] {
  return remarks.flatMap((remark) =>
    findingsOf(remark, rows).map((finding) => ({
      sev: 'error' as const,
      msg: remark.text,
      ruleRef: scopeOf(remark),
      pdfPage: remark.page ?? null,
      ...finding,
    })),
  );
}

function findingsOf(
  { kind, codes, requires, text }: ListedRemark,
  rows: Rows,
): (Pick<RuleFinding, 'codeIdx' | 'ruleId'> & Partial<RuleFinding>)[] {
  // Returns the indexes of all rows with this code, since a code may be repeated.
  const rowsOf = (code: string) => rows.flatMap((row, index) => (row.code === code ? index : []));
  const present = codes.filter((code) => rowsOf(code).length);
  if (kind === 'assistance-none') {
    return rows.flatMap(({ code, suffixes }, codeIdx) =>
      codes.includes(code) && suffixes.includes('P')
        ? { codeIdx, ruleId: `DERIVED-ASSISTANCE-${code}`, msg: `${code}P : ${text}` }
        : [],
    );
  }
  if (!present.length) return [];
  const codeIdx = rowsOf(present[0]!)[0]!;
  if (kind === 'non-cumul' && present.length > 1) {
    // Repeating one code is no cumulation; two different ones are needed. With codes A, B and rows
    // B, A, B, the finding sits on row 1 and `voids` is [1, 0, 2].
    return [{ codeIdx, ruleId: `DERIVED-NON-CUMUL-${codes.join('-')}`, voids: present.flatMap(rowsOf) }];
  }
  // One of the required codes is enough, and a single finding is placed on the first row of the
  // first listed code present.
  if (kind === 'requires' && !requires.some((code) => rowsOf(code).length)) {
    return [{ codeIdx, ruleId: `DERIVED-REQUIRES-${present.join('-')}` }];
  }
  return [];
}
