/*
 * Rebuilds the sections of a report from its flat sequence of result lines. `readLine` decides
 * what each line is (title, analysis, continued value or note) and tells an `Outline`, which holds
 * the waiting titles, the open section and the finished ones. The order of the lines matters, as
 * each is understood by what came before it. A section joins the finished ones when it is closed,
 * except the default section, which is added at once. Cultures are read separately and come last.
 */
import type { XmlTree } from '../xml/tree.ts';
import { classifyLabAlarm, type RangeDirection } from './alarms.ts';
import { allBelow, dateBelow, firstBelow, type Parent, textBelow } from './elements.ts';

export interface LabResultRow {
  description: string;
  loinc?: string;
  value?: string;
  unit?: string;
  referenceValue?: string;
  precedingValue?: string;
  precedingDate?: string;
  alarm?: string;
  comments?: string;
  isOutOfRange: boolean;
  rangeDirection?: RangeDirection;
  /**
   * Set only on the rows that `readCultures` makes.
   */
  isCulture?: true;
}

export interface LabResultSection {
  title: string;
  subTitle?: string;
  /** The group titles above the section, outermost first. */
  titleHierarchy: string[];
  /** Whose values these are, in a report of several persons. */
  person?: string;
  /** What stands under the last group title. It isn't shown, but may say "urines". */
  titleNote?: string;
  results: LabResultRow[];
}

/** Groups a report's flat list of lines into sections, followed by its cultures. */
export function readSections(report: Parent): LabResultSection[] {
  const outline = new Outline();
  for (const line of allBelow(report, 'Result')) readLine(outline, line);
  // Without this, the last section would be lost, as no further title comes to close it.
  outline.close();
  return [...outline.sections, ...allBelow(report, 'Bacteriology').flatMap(readCultures)];
}

/** Some laboratories mark titles by `Type`, some only by capitals, and some put the title on the first analysis. */
function readLine(outline: Outline, line: XmlTree): void {
  const type = textBelow(line, 'Type');
  const title = textBelow(line, 'Title');
  const subTitle = textBelow(line, 'SubTitle');
  // Tells a blank description from an absent one, which `row.description` can't, being empty in
  // both cases.
  const hasDescription = firstBelow(line, 'DescriptionInternal') !== undefined;
  const row = readRow(line);
  const hasDetails = Boolean(row.unit || row.referenceValue || row.precedingValue || row.alarm);

  if (type === 'Title' || (type !== 'Result' && title && !hasDescription)) {
    outline.close();
    // A main title discards the titles before it, any other is added below them.
    if (type === 'Title' ? textBelow(line, 'TitleLevel') === '1' : isInCapitals(title)) outline.titles = [];
    if (title) outline.titles.push({ title, subTitle });
  } else if (type === 'Result' && row.description) {
    // Comes first because it may open the section itself, with the subtitle. Only if it didn't is
    // one opened on the next line.
    outline.applySubTitle(subTitle);
    if (!outline.current && outline.titles.length) outline.open();
    outline.place(row);
  } else if (title && hasDescription) {
    outline.close();
    outline.titles = [...(isInCapitals(title) ? [] : outline.titles), { title }];
    outline.open({ subTitle });
    // The open section has its own copy of the titles. Emptied here, they don't reach the next
    // one: after "Sang" below "A", a later "Urine" stands alone.
    outline.titles = [];
    if (row.description || row.value || row.unit || row.referenceValue || row.comments) outline.place(row);
  } else if (row.description) {
    outline.applySubTitle(subTitle);
    // The last title becomes the section's own. It is taken off before `open` copies the rest as
    // the hierarchy, so it doesn't appear twice.
    if (!outline.current && outline.titles.length) outline.open(outline.titles.pop());
    outline.place(row);
  } else if (row.value || hasDetails) {
    // A blank description with nothing but a value continues the row above: "1" after "1" becomes
    // two lines in one value. Without a row above in the open section, it gets a row of its own.
    const isContinuation = hasDescription && !subTitle && !hasDetails && !row.comments;
    const continued = isContinuation ? outline.current?.results.at(-1) : undefined;
    if (continued) continued.value = joinLines(continued.value, row.value);
    else {
      outline.applySubTitle(subTitle);
      outline.place(row);
    }
  } else {
    const note = row.comments ?? (title ? undefined : subTitle);
    if (note) outline.addNote(note);
  }
}

const DEFAULT_TITLE = 'Résultats';

class Outline {
  readonly sections: LabResultSection[] = [];
  /**
   * Not yet among `sections`: `close` moves it there once it has rows.
   */
  current: LabResultSection | undefined;
  /** The titles that the next section will stand under. */
  titles: { title: string; subTitle?: string }[] = [];

  open({ title = '', subTitle }: { title?: string; subTitle?: string } = {}): void {
    // Without a title of its own, the section keeps the last group's subtitle as a note, since the
    // hierarchy takes only the titles.
    const titleNote = title ? undefined : this.titles.at(-1)?.subTitle;
    const titleHierarchy = this.titles.map((entry) => entry.title);
    this.current = { title, subTitle, titleHierarchy, titleNote, results: [] };
  }

  /** A section without rows stays open. */
  close(): void {
    if (!this.current?.results.length) return;
    this.sections.push(this.current);
    this.current = undefined;
  }

  applySubTitle(subTitle: string | undefined): void {
    // Keeps hold of the section, as `close` clears the field while its hierarchy is still needed
    // below.
    const { current } = this;
    if (!subTitle || current?.subTitle === subTitle) return;
    if (!current) this.open({ subTitle });
    else if (!current.results.length) current.subTitle = subTitle;
    else {
      this.close();
      this.current = { title: '', subTitle, titleHierarchy: current.titleHierarchy, results: [] };
    }
  }

  place(row: LabResultRow): void {
    // Rows outside any section gather in a default one. Several in a row share it, as a new one is
    // made only if the last section has another title.
    if (!this.current && this.sections.at(-1)?.title !== DEFAULT_TITLE)
      this.sections.push({ title: DEFAULT_TITLE, titleHierarchy: [], results: [] });
    (this.current ?? this.sections.at(-1)!).results.push(row);
  }

  addNote(note: string): void {
    // A note belongs to the row before it, even if that row's section is already closed.
    const last = this.current?.results.at(-1) ?? this.sections.at(-1)?.results.at(-1);
    if (last) last.comments = joinLines(last.comments, note);
    else this.place({ description: '', comments: note, isOutOfRange: false });
  }
}

function readRow(line: XmlTree): LabResultRow {
  const alarm = textBelow(line, 'Alarm');
  return {
    description: textBelow(line, 'DescriptionInternal') ?? '',
    loinc: textBelow(line, 'CodeTestLOINC'),
    value: textBelow(line, 'ResultValue'),
    unit: textBelow(line, 'Unit'),
    referenceValue: textBelow(line, 'ReferenceValue'),
    precedingValue: textBelow(line, 'PrecedingValue'),
    precedingDate: dateBelow(line, 'PrecedingDate'),
    alarm,
    comments: textBelow(line, 'ResultComments'),
    ...classifyLabAlarm(alarm),
  };
}

function readCultures(block: XmlTree): LabResultSection[] {
  const results = allBelow(block, 'Culture')
    .map((culture) => ({
      description: textBelow(culture, 'CultureName') ?? '',
      value: textBelow(culture, 'CultureConcentration'),
      isOutOfRange: false,
      isCulture: true as const,
    }))
    .filter(({ description, value }) => description || value);
  // A block without a usable culture yields no section, so its title alone isn't shown.
  return results.length ? [{ title: textBelow(block, 'Title') ?? '', titleHierarchy: [], results }] : [];
}

/**
 * Needs at least one letter from A to Z, otherwise "12" would pass, being equal to its own upper
 * case.
 */
const isInCapitals = (title = '') => title === title.toUpperCase() && /[A-Z]/.test(title);
const joinLines = (...texts: (string | undefined)[]) => texts.filter(Boolean).join('\n');
