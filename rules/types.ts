/** The input and output types of the rules engine. */

export type Severity = 'error' | 'warning' | 'info';

/** One code of the nomenclature. */
export interface NomenclatureEntry {
  /** Titles of chapter, section and subsection. */
  ch?: string;
  se?: string;
  ss?: string;
  /** The act's label. */
  d?: string;
  /** The physicians' or the dentists' nomenclature. */
  doc?: 'M' | 'D';
  /** "ACTES GENERAUX" or "ACTES TECHNIQUES". */
  partie?: string;
  /** Coefficient, or the amount of an act priced without one. */
  c?: number;
  t?: number;
  /** Suffix letters that the code admits: the union of both lists. */
  as?: string[];
  ms?: string[];
  /** Markers such as "CAC", "CAT", "DSD", "APCM" and "ACM". */
  m?: string[];
  page?: number;
}

/** A remark of the nomenclature as text. */
export interface TextualRemark {
  source_line: number;
  scope_codes?: string[];
  points?: { text?: string }[];
}

export interface NomenclatureData {
  codes: Record<string, NomenclatureEntry>;
  remarques?: TextualRemark[];
  remLineToPage?: Record<string, number>;
  pdfUrl?: string;
  version?: string;
}

/** One act row as billed. */
export interface RuleRow {
  code: string;
  suffixes: string[];
  /** Null for a code that the nomenclature lacks. */
  info: NomenclatureEntry | null;
  /** Units; missing or zero counts as one. */
  quantity?: number;
  /** Tooth numbers as typed. */
  dent?: string;
  priceOverride?: string | number;
}

/** A row that knows its place on the invoice. */
export interface Act extends RuleRow {
  index: number;
}

export interface RuleContext {
  rows: RuleRow[];
  /** In years, with fractions. */
  age?: number | null;
  specialty?: string | null;
  establishment?: string | null;
  isPolytrauma?: boolean;
  /** False when the rows come from a template, which carries no teeth. */
  toothKnown?: boolean;
  /** "YYYY-MM-DD" */
  today?: string;
}

export interface RuleFinding {
  sev: Severity;
  /** Index of the row concerned; null for the whole invoice. */
  codeIdx: number | null;
  ruleId: string;
  msg: string;
  /** Rows whose billing this finding cancels. */
  voids?: number[];
  level: 1 | 2;
  ruleRef: string;
  /** Page of the nomenclature PDF that the reference stands on. */
  pdfPage: number | null;
}

/** What a check reports; the engine adds level, reference and page. */
export type Finding = Omit<RuleFinding, 'level' | 'ruleRef' | 'pdfPage'> &
  Partial<Pick<RuleFinding, 'ruleRef' | 'pdfPage'>>;

export interface RuleDefinition {
  id: string;
  ref: string;
  /** Set by the host once it knows the pages of the nomenclature PDF. */
  pdf_page: number | null;
  /** The rule runs only beside one of these codes; null runs it always. */
  scope_codes: string[] | null;
  /** Line of the nomenclature text that holds the remark. */
  pdf_line: number | null;
  /** `acts` are the context's rows; a caller that runs many rules prepares them once. */
  check: (context: RuleContext, acts?: Act[]) => Finding[];
}
