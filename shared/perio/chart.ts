import { dentalChartToothOrder } from '../teeth.ts';

export const siteKeys = ['mb', 'b', 'db', 'ml', 'l', 'dl'] as const;
export type SiteKey = (typeof siteKeys)[number];
export type Finding = 'bop' | 'plaque' | 'sup';

/** Millimetres. A positive `gm` is a recession. */
export type PerioSite = { ppd?: number | null; gm?: number | null } & { [Key in Finding]?: boolean | null };

export interface PerioTooth {
  status?: string;
  lostToPerio?: boolean;
  mobility?: number | null;
  furcation?: Record<string, number | null | undefined>;
  sites?: Partial<Record<SiteKey, PerioSite>>;
}

export interface BpeSextant {
  code: number | null;
  star: boolean;
}

export interface PerioChartData {
  /** By FDI number. */
  teeth: Record<string, PerioTooth>;
  bpe?: BpeSextant[];
}

export interface PerioExam {
  id: number;
  patient_id: number;
  examType: 'full' | 'bpe';
  examDate: string;
  data: PerioChartData;
  /** UTC. */
  created_at: string;
  updated_at: string;
  /** An exam can be changed only on the day on which it was created. */
  isEditable: boolean;
}

export const allTeeth = dentalChartToothOrder;
const [upper, lower] = [allTeeth.slice(0, 16), allTeeth.slice(16)];

/** From top to bottom, which is also the order of entry. */
export const bands = {
  upperBuccal: { teeth: upper, isBuccal: true },
  upperOral: { teeth: upper, isBuccal: false },
  lowerOral: { teeth: lower, isBuccal: false },
  lowerBuccal: { teeth: lower, isBuccal: true },
};
export type Band = keyof typeof bands;

/** A tooth's three sites from left to right. The mesial one faces the midline. */
export function sitesOf(band: Band, fdi: number): SiteKey[] {
  const sites = bands[band].isBuccal ? siteKeys.slice(0, 3) : siteKeys.slice(3);
  return [1, 4].includes(Math.floor(fdi / 10)) ? sites.reverse() : sites;
}

export const isInterdental = (site: SiteKey): boolean => site.length === 2;
export const endsAtMidline = (fdi: number): boolean => fdi === 11 || fdi === 41;

/** Upper molars have three entries, lower molars two, and upper first premolars a mesial and a distal one. */
export function furcationEntries(fdi: number): string[] {
  if (fdi % 10 >= 6) return fdi < 30 ? ['b', 'm', 'd'] : ['b', 'l'];
  return fdi === 14 || fdi === 24 ? ['m', 'd'] : [];
}

const entryOfSite = { mb: 'b', b: 'b', db: 'b', ml: 'm', l: 'l', dl: 'd' };

export function furcationEntryAt(fdi: number, site: SiteKey): string | undefined {
  const entries = furcationEntries(fdi);
  return [entryOfSite[site], site.endsWith('l') ? 'l' : 'b'].find((entry) => entries.includes(entry));
}

export const isChartable = (tooth: PerioTooth | undefined): tooth is PerioTooth =>
  !!tooth && tooth.status !== 'missing';
export const isMeasured = (site: PerioSite | undefined): boolean => site?.ppd != null || site?.gm != null;
export const isCharted = (site: PerioSite | undefined): boolean =>
  isMeasured(site) || !!(site?.bop || site?.plaque || site?.sup);

/** Unknown without the margin: taking it as 0 would hide a recession. */
export const calOf = (site: PerioSite | undefined): number | null =>
  site?.ppd != null && site.gm != null ? site.ppd + site.gm : null;

/** A blank chart. Missing teeth and implants carry over from an earlier exam. */
export const newChart = (previous?: PerioChartData): PerioChartData => ({
  teeth: Object.fromEntries(
    allTeeth.map((fdi) => {
      const { status = 'present', lostToPerio } = previous?.teeth[fdi] ?? {};
      return [fdi, { status, lostToPerio }];
    }),
  ),
});

export const sextantTeeth = ['18–14', '13–23', '24–28', '34–38', '33–43', '44–48'];
export const sextantsOf = ({ bpe }: PerioChartData): BpeSextant[] =>
  sextantTeeth.map((_, index) => bpe?.[index] ?? { code: null, star: false });
export const hasBpe = (chart: PerioChartData): boolean => sextantsOf(chart).some(({ code }) => code !== null);
export const bpeLine = (chart: PerioChartData): string =>
  sextantsOf(chart)
    .map(({ code, star }) => `${code ?? '-'}${star ? '*' : ''}`)
    .join(' ');
