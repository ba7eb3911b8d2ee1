/** A row of the drug search list. */
export interface DrugEntry {
  medication_id: number;
  esante_id: number | null;
  cns_id: number | null;
  /** The public price in cents. */
  price: number | null;
  /** The share that the CNS pays, in percent. */
  coverage: number | null;
  /** The virtual medicinal product, by which the prescription check knows a medicine. */
  vmp_id: number | null;
  full_name: string;
}

/** A lab analysis of the nomenclature. `id` belongs to one doctor's database; `code` is the same everywhere. */
export interface Analysis {
  id: number;
  code: string;
  label: string;
  desc: string;
}

export interface Icd10Code {
  code: string;
  label: string;
  /** The entry is from the shipped sample, not from an official list. */
  sample?: true;
}

/** The lists that are loaded from a file of their own. The lab analyses come with the acts. */
export const loadableLists = ['drugs', 'icd10-fr', 'icd10-de', 'addresses'] as const;
export type LoadableList = (typeof loadableLists)[number];

/** A mistake in a list's file. `rule` says what was expected; `row` is 0 for the file as a whole. */
export interface ListProblem {
  row: number;
  column: string;
  value: string;
  rule:
    | 'column'
    | 'empty'
    | 'filled'
    | 'whole'
    | 'amount'
    | 'percent'
    | 'once'
    | 'utf8'
    | 'icd10'
    | 'postalCode'
    | 'register';
}
