import { addDays, daysBetween } from '../dates.ts';
import { isPublicHoliday, isSunday } from '../public-holidays.ts';
import { blankCodeLine, type CnsCodeLine } from './act-line.ts';
import { hospitalStayKinds, type StayTier } from './hospital-stay-kinds.ts';
import { changeLine, type Pricing } from './pricing.ts';

export const DEFAULT_STAY_KIND = 'surveillance-non-transfere';

/** A stay in hospital to bill: days are "YYYY-MM-DD". */
export interface HospitalStayRequest {
  seriesValue: string;
  startDate: string;
  endDate: string;
  /** Days count from here; without it from the start. */
  admissionDate: string | null;
  /** Billed on the chosen days in place of the day's own code. */
  replacementCode: string;
  replacementDates: string[];
}

/** One priced line for each day of the stay. */
export function generateStayLines(stay: HospitalStayRequest, pricing: Pricing): CnsCodeLine[] {
  const kind = hospitalStayKinds.find(({ value }) => value === stay.seriesValue);
  if (!kind || !stay.startDate || !stay.endDate) return [];
  const days = Math.max(daysBetween(stay.startDate, stay.endDate) + 1, 0);
  return Array.from({ length: days }, (_, index) => {
    const day = addDays(stay.startDate, index);
    const dayNumber = Math.max(daysBetween(stay.admissionDate || stay.startDate, day) + 1, 1);
    const replaced = stay.replacementCode && stay.replacementDates.includes(day);
    const code = replaced
      ? stay.replacementCode
      : stayTierCode(kind.tiers, dayNumber, isSunday(day) || isPublicHoliday(day));
    return changeLine({ ...blankCodeLine('1'), dateOfService: day }, { code }, pricing);
  });
}

/** The code of a day of the stay; days beyond the last tier bill as its days do. */
export function stayTierCode(
  tiers: readonly StayTier[],
  dayNumber: number,
  isSundayOrHoliday: boolean,
): string {
  const tier = tiers.find(({ maxDay }) => dayNumber <= maxDay) ?? tiers.at(-1)!;
  return (isSundayOrHoliday && tier.sundayHolidayCode) || tier.code;
}
