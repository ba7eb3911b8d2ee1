/*
 * Turns whatever was stored for a record page into a typed `PatientLayout`. Control goes down from
 * `normalizePatientLayout` through `normalizeColumn` to `normalizeItem`; each of the lower two
 * gives undefined for a part it can't use, and `flatMap` leaves that part out without touching its
 * neighbours. `readSize` settles the sizes on the way, and `optionReaders` holds the rules that
 * differ by kind. A column left without blocks is dropped in turn.
 */
import { asArray, isObject } from '../../json.ts';
import { type HistoryActionsConfig, normalizeHistoryActions } from './history-actions.ts';
import { knownKeys, parseLayoutNumber, positiveLayoutNumber, positivePixelNumber } from './stored-values.ts';
import {
  DEFAULT_PATIENT_INFO_FIELDS,
  GROWTH_CHART_KEYS,
  HEALTH_CHART_KEYS,
  HEALTH_PARAMETERS,
  LAB_ANALYTE_KEYS,
  MEASUREMENT_KEYS,
  type MeasurementKey,
  PATIENT_INFO_FIELDS,
  type PatientInfoField,
} from './vocabulary.ts';

/** How a doctor's record page is arranged: columns of blocks, from left to right. */
export interface PatientLayout {
  columns: LayoutColumn[];
  /**
   * `normalizePatientLayout` sets this together with `templatesColumnUnit` or leaves out both,
   * since they come from one `readSize` result.
   */
  templatesColumnWidth?: number;
  templatesColumnUnit?: LayoutUnit;
  historyActions?: HistoryActionsConfig;
}

/** "%" is a share relative to the neighbours: shares need not add up to 100. */
export type LayoutUnit = '%' | 'px';

export interface LayoutSize {
  value: number;
  unit: LayoutUnit;
}

export interface LayoutColumn {
  width: number;
  unit: LayoutUnit;
  items: LayoutItem[];
}

/** One block: its kind, its height, and the options of that kind. */
export interface LayoutItem {
  component: string;
  height: number;
  unit: LayoutUnit;
  /** The id of a consultation data type or fixed-data type. */
  type?: number | typeof HEALTH_PARAMETERS;
  titleColor?: string;
  measurementKeys?: MeasurementKey[];
  fields?: PatientInfoField[];
  categories?: 'Tout' | string[];
  showCategorySelect?: boolean;
  defaultCategory?: string;
  charts?: string[];
  analyses?: string[];
  parameters?: string[];
}

/** Reads whatever is stored. Unreadable parts are dropped; null means that nothing valid remains. */
export function normalizePatientLayout(stored: unknown): PatientLayout | null {
  if (!isObject(stored)) return null;
  const columns = asArray(stored.columns).flatMap((column) => normalizeColumn(column) ?? []);
  if (columns.length === 0) return null;
  const templates = readSize(
    stored.templatesColumnWidth,
    stored.templatesColumnUnit ?? stored.templatesColumnWidthUnit,
    stored.templatesColumnMinWidth,
  );
  const historyActions = normalizeHistoryActions(stored.historyActions);
  return {
    columns,
    ...(templates && { templatesColumnWidth: templates.value, templatesColumnUnit: templates.unit }),
    ...(historyActions && { historyActions }),
  };
}

/**
 * Text that isn't JSON gives null, just like JSON without a usable column, so a caller can't tell
 * the two apart.
 */
export function parseStoredLayout(json: string): PatientLayout | null {
  try {
    return normalizePatientLayout(JSON.parse(json));
  } catch {
    return null;
  }
}

/**
 * `flexShare` relies on this: a measures block counts as share 0 even when its unit is "%", so a
 * resize by share leaves its height alone.
 */
export const isHealthParametersItem = (item: Pick<LayoutItem, 'component' | 'type'>): boolean =>
  item.component === 'consultationData' && item.type === HEALTH_PARAMETERS;

/** The item's share of its column's free height. The measures take the height of their content. */
export const flexShare = (item: LayoutItem): number =>
  item.unit === 'px' || isHealthParametersItem(item) ? 0 : item.height;

type Stored = Record<string, unknown>;

/** Older layouts give a minimum in pixels, which wins over the size beside it. */
function readSize(size: unknown, unit: unknown, minimum?: unknown): LayoutSize | undefined {
  // A width of 30 beside a minimum of 320 gives 320 px, and the 30 is ignored. Pixels are rounded,
  // so 0.4 becomes 0 and counts as not set.
  const pixels = positivePixelNumber(minimum) ?? (unit === 'px' ? positivePixelNumber(size) : undefined);
  if (pixels) return { value: pixels, unit: 'px' };
  // A "px" size that can't be read must not pass for a share, so it ends as undefined. Any other
  // unit, or none, means "%".
  const share = unit === 'px' ? undefined : positiveLayoutNumber(size);
  return share ? { value: share, unit: '%' } : undefined;
}

function normalizeColumn(stored: unknown): LayoutColumn | undefined {
  if (!isObject(stored)) return undefined;
  const width = readSize(stored.width, stored.unit ?? stored.widthUnit, stored.minWidth);
  const items = asArray(stored.items).flatMap((item) => normalizeItem(item) ?? []);
  return width && items.length > 0 ? { items, width: width.value, unit: width.unit } : undefined;
}

function normalizeItem(stored: unknown): LayoutItem | undefined {
  if (!isObject(stored)) return undefined;
  // `type` is kept out of `rest` because it may hold the kind instead of an id; only an option
  // reader puts it back. Fields that no rule covers stay as they were stored.
  const { id: _id, minHeight, match: _match, type, ...rest } = stored;
  const component = [stored.component, type].find((kind) => typeof kind === 'string');
  // Unlike for columns, the minimum is only a fallback: height 20 with `minHeight` 180 stays 20%,
  // and 180 px is used when the height is unusable.
  const height = readSize(stored.height, stored.unit) ?? readSize(minHeight, 'px');
  if (!component || !height) return undefined;
  // The reader gets the whole stored item, since `rest` lacks `match` and `type`. A kind without a
  // reader gives undefined, which keeps the item.
  const options = optionReaders.get(component)?.(stored);
  if (options === null) return undefined;
  // The options come last so that they replace the stored values, even `component`.
  const item = { ...rest, component, height: height.value, unit: height.unit, ...options };
  // An undefined option has just overwritten the stored value; here its key goes too.
  return Object.fromEntries(Object.entries(item).filter(([, value]) => value !== undefined)) as typeof item;
}

/** The options of each kind that has rules for them. Null drops the item; undefined removes an option. */
const optionReaders = new Map<string, (stored: Stored) => (Partial<LayoutItem> & Stored) | null>(
  Object.entries({
    consultationData: readConsultationOptions,
    fixedData: readTypeOption,
    otherFixedData: readTypeOption,
    patientInfo: ({ fields }: Stored) => ({
      fields: knownOr(fields, PATIENT_INFO_FIELDS, DEFAULT_PATIENT_INFO_FIELDS),
    }),
    // There is no fallback to all charts here: without one known key the block is dropped.
    growthCharts: (stored: Stored) => {
      const charts = knownKeys(stored.charts, GROWTH_CHART_KEYS);
      return charts.length > 0 ? { charts } : null;
    },
    labCharts: ({ analyses }: Stored) => ({ analyses: knownOr(analyses, LAB_ANALYTE_KEYS) }),
    healthCharts: ({ parameters }: Stored) => ({ parameters: knownOr(parameters, HEALTH_CHART_KEYS) }),
    historyList: ({ categories, defaultCategory }: Stored) => ({
      categories: (Array.isArray(categories) ? categories.map(categoryName) : categories) as
        | LayoutItem['categories']
        | undefined,
      defaultCategory: categoryName(defaultCategory) as string | undefined,
    }),
    // Becomes a `healthCharts` block. The pulse is included unless `showPulse` is exactly false,
    // and the old switch is removed.
    bloodPressureChart: ({ showPulse }: Stored) => ({
      component: 'healthCharts',
      parameters: showPulse === false ? ['bloodPressure'] : ['bloodPressure', 'pulse'],
      showPulse: undefined,
    }),
  }),
);

/** The periodontal exams had another name in earlier layouts. */
const categoryName = (stored: unknown): unknown => (stored === 'perioExams' ? 'PerioExams' : stored);

/**
 * The fallback is copied, so that changing one item's list can't change the shared vocabulary.
 */
function knownOr<Key extends string>(value: unknown, known: readonly Key[], fallback = known): Key[] {
  const keys = knownKeys(value, known);
  return keys.length > 0 ? keys : [...fallback];
}

/** Older items name their type in `match`: `{ strategy, value }`. */
const matched = ({ match }: Stored, strategy: string): unknown =>
  isObject(match) && match.strategy === strategy ? match.value : undefined;

function readTypeOption(stored: Stored): { type: number } | null {
  // `{ type: 'fixedData', match: { strategy: 'type', value: '3' } }` has its kind in `type`, so
  // the id 3 comes from `match`. A value such as "3.5" is no id, and the item is dropped.
  const type = Number.isInteger(stored.type) ? stored.type : parseLayoutNumber(matched(stored, 'type'));
  return Number.isInteger(type) ? { type: type as number } : null;
}

function readConsultationOptions(stored: Stored): Pick<LayoutItem, 'type' | 'measurementKeys'> | null {
  const flagged = matched(stored, 'flag') === HEALTH_PARAMETERS ? HEALTH_PARAMETERS : undefined;
  // An integer type wins over a flag in `match`, which counts only when no id can be read.
  const type = stored.type === HEALTH_PARAMETERS ? stored.type : (readTypeOption(stored)?.type ?? flagged);
  if (type === undefined) return null;
  const names = asArray(stored.measurementKeys).map((name) => String(name).trim());
  // Aliases are expanded before the check, because "bloodPressure" itself is no measurement key:
  // pulse and bloodPressure become pulse, systolic and diastolic. `knownKeys` then removes
  // duplicates that the expansion may bring.
  const keys = knownKeys(
    names.flatMap((name) => measurementAliases.get(name) ?? name),
    MEASUREMENT_KEYS,
  );
  return { type, measurementKeys: keys.length > 0 ? keys : undefined };
}

const measurementAliases = new Map<string, readonly string[]>([
  ['bloodPressure', ['bloodPressureSystolic', 'bloodPressureDiastolic']],
]);
