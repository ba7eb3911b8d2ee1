/*
 * Turns a laboratory report into flat trend samples, one for each usable row value that belongs to
 * a known analyte. Control runs from the records through their sections to the rows; a section's
 * headings help to identify the analyte, whose unit table then converts the number. A row yields
 * up to two samples: its own result, and an earlier one that the laboratory quoted beside it.
 * Values that can't be plotted stay in the list with a reason and the text as reported.
 */
import type { RangeDirection } from '../labs/alarms.ts';
import type { LabReport } from '../labs/report.ts';
import type { LabResultRow, LabResultSection } from '../labs/sections.ts';
import {
  comparisonForm,
  findLabAnalyte,
  type LabAnalyteKey,
  type LabHeadings,
  matchLabUnit,
} from './lab-analytes.ts';
import {
  type Censored,
  type LabRange,
  noRange,
  parseLabNumber,
  parseLabReferenceRange,
} from './lab-values.ts';

/** One value of one analyte. Its bounds are set only if they are in the display unit. */
export interface LabTrendSample extends LabRange {
  key: LabAnalyteKey;
  /** "2026-03-05" or "2026-03-05T07:30". */
  date: string | null;
  /** In the display unit; null when it is excluded. */
  value: number | null;
  censored: Censored;
  /** As the laboratory wrote it, with its unit. */
  reported: string;
  unit: string;
  converted: boolean;
  reference: string | null;
  flag: RangeDirection | null;
  lab: string | null;
  laboratoryId: string | null;
  reportId: string | null;
  recordIndex: number;
  description: string;
  /** An earlier value that the laboratory quoted. */
  preceding: boolean;
  /**
   * Null exactly when `value` is set. An unmatched unit is named first, then an unreadable number,
   * then one outside the analyte's plausible range.
   */
  excluded: 'unit' | 'unparsed' | 'implausible' | null;
  rank: number;
  /**
   * Lower is preferred where samples otherwise tie. An unmatched unit gets one more than the
   * analyte's number of units.
   */
  unitRank: number;
}

export interface LabTrendSource {
  fileId: number;
  /** For samples without a date of their own. */
  fallbackDate: string | null;
  receivedAt: string | null;
  samples: LabTrendSample[];
  doctorCode?: string;
}

export function extractLabSamples(report: LabReport): LabTrendSample[] {
  // A report without `records` counts as its own single record, at index 0.
  return (report.records ?? [report]).flatMap((record, recordIndex) =>
    record.sections.flatMap((section) => {
      const headings = headingsOf(section);
      return section.results.flatMap((row) => samplesOfRow(row, headings, record, recordIndex));
    }),
  );
}

/** Laboratories without title levels leave "URINES" standing above the blood values that follow. */
function headingsOf({ titleHierarchy, title, subTitle, titleNote }: LabResultSection): LabHeadings {
  const titles = [...titleHierarchy, title].filter(Boolean);
  const below = subTitle ?? titleNote;
  return {
    nearest: comparisonForm([titles.at(-1), below].join(' ')),
    all: comparisonForm([...titles, below].join(' ')),
  };
}

function samplesOfRow(
  row: LabResultRow,
  headings: LabHeadings,
  record: LabReport,
  recordIndex: number,
): LabTrendSample[] {
  const match = row.description && findLabAnalyte(row.description, row.loinc, headings);
  if (!match) return [];
  const { analyte, rank } = match;
  const unit = row.unit?.replace(/\s+/g, ' ') ?? '';
  const conversion = matchLabUnit(analyte, unit);
  const [lowest, highest] = analyte.plausible;

  function sampleOf(text: string, date: string | null, preceding: boolean): LabTrendSample {
    const parsed = parseLabNumber(text);
    const value = parsed && conversion ? conversion.convert(parsed.value) : null;
    const isPlausible = value !== null && value >= lowest && value <= highest;
    // Reference limits are in the laboratory's unit and aren't converted, so a converted value
    // gets none. The row's reference goes with its current result, so a quoted earlier value gets
    // none either.
    const hasBounds = isPlausible && !preceding && conversion!.isIdentity;
    return {
      key: analyte.key,
      date,
      value: isPlausible ? value : null,
      censored: parsed?.censored ?? null,
      reported: `${text} ${unit}`.trim(),
      unit,
      converted: isPlausible && !conversion!.isIdentity,
      reference: (!preceding && row.referenceValue) || null,
      ...((hasBounds && parseLabReferenceRange(row.referenceValue ?? '')) || noRange),
      flag: (!preceding && row.rangeDirection) || null,
      lab: record.laboratory.name ?? null,
      laboratoryId: record.laboratory.code ?? null,
      reportId: (!preceding && (record.referenceNumber ?? record.headerReference)) || null,
      recordIndex,
      description: row.description,
      preceding,
      excluded: isPlausible ? null : !conversion ? 'unit' : value === null ? 'unparsed' : 'implausible',
      rank,
      unitRank: conversion?.unitRank ?? Object.keys(analyte.units).length + 1,
    };
  }

  const date = record.specimenDate ?? record.examinationDate ?? record.prescriptionDate ?? null;
  const earlierDay = row.precedingDate?.slice(0, 10);
  // Days in ISO form compare correctly as text. Beside a sample of "2026-03-05T07:30", a quoted
  // "2026-03-05" is dropped and "2026-03-04" is kept. If the record has no date, a quoted value
  // with a day of its own is kept.
  const quotesEarlier = row.precedingValue && earlierDay && (!date || earlierDay < date.slice(0, 10));
  return [
    ...(row.value ? [sampleOf(row.value, date, false)] : []),
    ...(quotesEarlier ? [sampleOf(row.precedingValue!, earlierDay, true)] : []),
  ];
}
