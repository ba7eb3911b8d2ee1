/** The rules by which one paramedical profession bills the CNS through HealthNet: see resources/healthnet/. */
export interface HealthNetConfig {
  /** Codes, figures and labels are only examples, by which nobody may bill. */
  sample?: boolean;
  /** The legal frame in file names and messages, three letters. */
  cadre: string;
  xmlLayout: string;
  /** The acts that may be prescribed. */
  acts: readonly string[];
  /** The highest count of an act on one prescription; 4 for an act that isn't listed. */
  maxPerAct: Readonly<Record<string, number>>;
  pathologies: readonly string[];
  maxPathologies: number;
  /** The pathologies that allow two extensions instead of one. */
  twoExtensionPathologies: readonly string[];
  /** The acts of an initial prescription, in the order in which they must be held, and those of an extension. */
  initialPlan: readonly PrescribedAct[];
  extensionPlan: readonly PrescribedAct[];
  /** What a patient may be asked for besides the acts, each with its share of an act's tariff in percent. */
  indemnities: readonly string[];
  indemnityShares: Readonly<Record<string, number>>;
  places: readonly string[];
  defaultPlace: string;
  /** What the CNS covers, in percent. */
  taux: number;
  tauxMinor: number;
  /** Days after the prescription within which the title must be asked for. */
  demautDeadlineDays: number;
  facFilesPerMonth: number;
  /** Up to this day, the billing file is still the one of the month before. */
  facClosingDay: number;
  labels: Readonly<
    Record<'acts' | 'pathologies' | 'indemnities' | 'places', Readonly<Record<string, string>>>
  >;
}

export interface PrescribedAct {
  code: string;
  count: number;
}

export const maxCountOf = (config: HealthNetConfig, act: string): number => config.maxPerAct[act] ?? 4;
