import { daysBetween, isDay } from '../dates.ts';
import {
  type Consultation,
  type ConsultationDataType,
  parseConsultationData,
} from '../records/consultations.ts';
import {
  computeBmi,
  heightInMetres,
  type LatestMeasures,
  type MeasureKey,
  measureNumber,
  measures,
  parseMeasurements,
} from '../records/measures.ts';

export interface MeasureRow {
  day: string;
  timestamp: number;
  /** In years. Without a birth date there is no age. */
  age: number | null;
  /** The height is in centimetres. */
  values: Partial<Record<MeasureKey, number>>;
}

interface Visits {
  consultations: readonly Pick<Consultation, 'data' | 'created_at'>[];
  consultationDataTypes: readonly ConsultationDataType[];
}

/** The measures of all visits, of one or several doctors, oldest first. A visit without a date can't be placed. */
export function buildHealthMeasureSeries(
  histories: readonly Visits[],
  birthDate: string | null,
): MeasureRow[] {
  return histories
    .flatMap(({ consultations, consultationDataTypes }) => {
      const typeIds = consultationDataTypes
        .filter((type) => type.is_health_parameters === 1)
        .map(({ id }) => id);
      // The highest id comes first, and of two visits at one moment it is the later one.
      return consultations.toReversed().flatMap(({ data, created_at }): MeasureRow[] => {
        const day = created_at?.slice(0, 10) ?? '';
        const texts = parseConsultationData(data);
        const typed = parseMeasurements(typeIds.map((id) => texts[id]).find(Boolean));
        typed.imc ??= computeBmi(typed) ?? undefined;
        const values: MeasureRow['values'] = {};
        for (const { key } of measures) {
          const value = measureNumber(typed[key]);
          if (value && value > 0) values[key] = key === 'tai' ? heightInMetres(value) * 100 : value;
        }
        if (!isDay(day) || !Object.keys(values).length) return [];
        const age = birthDate && day >= birthDate ? daysBetween(birthDate, day) / 365.25 : null;
        return [{ day, timestamp: timeOf(created_at!), age, values }];
      });
    })
    .sort((a, b) => a.timestamp - b.timestamp);
}

/** Takes each measure from the last row that has it. */
export function latestMeasuresIn(series: readonly MeasureRow[]): LatestMeasures {
  const latest = (key: keyof LatestMeasures) => {
    const { day = '', values } = series.findLast((row) => row.values[key]) ?? {};
    return values && { value: values[key]!, day };
  };
  return { tai: latest('tai'), poi: latest('poi') };
}

/** Reads a local day or time as milliseconds. */
export const timeOf = (local: string): number =>
  new Date(`${local.slice(0, 10)}T${local.slice(11, 19) || '12:00'}`).getTime();
