import type { CnsCode } from './cns-codes.ts';
import type { Nomenclature, NomenclatureAct, NomenclatureRemark } from './nomenclature.ts';

/**
 * Builds the tables that the application reads, as file name and content: the codes as a list, by "code: label" and
 * by code, and the acts for the billing rules.
 */
export function nomenclatureFiles({ acts, remarks, version, validFrom, pdfUrl }: Nomenclature) {
  const codes = acts.map(cnsCode);
  const inRules = acts.filter(({ nomenclature }) => nomenclature in documents);
  return {
    'cnsCodes.json': codes,
    'cnsCodesIndexes.json': Object.fromEntries(codes.map((each) => [nameOf(each), each])),
    'cnsCodesIndexesByCode.json': Object.fromEntries(codes.map((each) => [each.code, each])),
    'cnsLivreBleu.json': {
      meta: { version, validFrom, pdfUrl, sample: codes.some(({ sample }) => sample) },
      remarques: remarks.map(remarkEntry),
      codes: Object.fromEntries(inRules.map((act) => [act.code, ruleEntry(act)])),
    },
  };
}

/** Whose nomenclature an act stands in: the doctors', or the dentists'. */
const documents: Record<string, 'M' | 'D'> = { 90: 'M', 92: 'D' };

const nameOf = ({ code, desc }: { code: string; desc: string }) => `${code}: ${desc}`;

function cnsCode(act: NomenclatureAct): CnsCode {
  return {
    code: act.code,
    desc: act.libelle,
    coefficient: act.coefficient,
    nomenclatureNo: act.nomenclature,
    tarif: act.montant || undefined,
    sample: !!act.exemple || undefined,
  };
}

const number = (text: string) => (text ? Number(text.replace(',', '.')) : undefined);

const placeOf = (row: NomenclatureAct) => ({
  doc: documents[row.nomenclature],
  ch: row.chapitre || undefined,
  se: row.section || undefined,
  ss: row.sous_section || undefined,
});

const remarkEntry = ({ row, ...remark }: NomenclatureRemark) => ({
  ...remark,
  ...placeOf(row),
  text: row.libelle,
  page: number(row.page),
});

function ruleEntry(act: NomenclatureAct) {
  return {
    ...placeOf(act),
    d: act.libelle,
    partie: act.partie || undefined,
    c: number(act.coefficient),
    t: number(act.montant),
    as: act.suffixes ? [...act.suffixes] : undefined,
    ms: act.majorations ? [...act.majorations] : undefined,
    m: act.marques ? act.marques.split(/\s+/) : undefined,
    page: number(act.page),
  };
}

/** One row of `cns_codes`: an act of the doctor's own, its price in euros under `coefficient`. */
export interface OwnCode {
  code: string;
  desc: string;
  coefficient: string;
  send_to_cns: number | null;
}

type Codes = Readonly<Record<string, CnsCode>>;

/** Merges own and official codes by "code: label". On a collision the own code wins. */
export function withOwnCodesByName(official: Codes, own: readonly OwnCode[]): Codes {
  const owned = own.map(({ code, desc, coefficient, send_to_cns }) => {
    const nomenclatureNo = send_to_cns ? '-1' : '0';
    return [nameOf({ code, desc }), { code, desc, coefficient, nomenclatureNo }];
  });
  return { ...official, ...Object.fromEntries(owned) };
}

/** Merges own and official codes by code. An own code carries the official act that it overrides. */
export function withOwnCodes(official: Codes, own: readonly OwnCode[]): Codes {
  const owned = own.map(({ code, desc, coefficient, send_to_cns }) => {
    const nomenclature = Object.hasOwn(official, code) ? official[code] : undefined;
    const duplicates = !!nomenclature || !!send_to_cns;
    return [code, { code, desc, coefficient, nomenclatureNo: '0', duplicates, nomenclature }];
  });
  return { ...official, ...Object.fromEntries(owned) };
}
