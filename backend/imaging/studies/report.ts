/*
 * Builds the web page that shows a study's images, and the names for its patient and its file. The
 * page's title and the file name prefix come from the same table, looked up by the study's
 * modality. reportPage writes each image into the page as base64, so the page needs no other file
 * beside it, and puts the block from headOf before the images if it is given a report.
 */
import { printedDay } from '#shared/dates.ts';
import { html, raw } from '#shared/documents/html.ts';
import type { StudyHeader } from './header.ts';

/**
 * One row serves several modality codes that share their wording.
 */
interface Title {
  modalities: string[];
  title: string;
  fileName: string;
}

const radiograph = { title: 'Examen radiographique', fileName: 'Radiographie' };
const titles: Title[] = [
  { modalities: ['US'], title: 'Examen échographique', fileName: 'Echographie' },
  { modalities: ['IO', 'PX', 'DX', 'CR'], ...radiograph },
  { modalities: ['XC'], title: 'Photographie intra-orale', fileName: 'Photo intra-orale' },
];
/**
 * Codes are compared exactly, and the first row that lists the code wins: 'PX' gives "Examen
 * radiographique", while a code in no row gets "Examen DICOM" both as title and as file name.
 */
const titleOf = (modality: string): Omit<Title, 'modalities'> =>
  titles.find(({ modalities }) => modalities.includes(modality)) ?? {
    title: 'Examen DICOM',
    fileName: 'Examen DICOM',
  };

export const fileNamePrefixOf = (modality: string): string => titleOf(modality).fileName;

/**
 * An empty part leaves no stray space, since it is dropped before joining. Only if both parts are
 * empty does the raw name stand in.
 */
export const patientNameIn = ({ person, rawName }: StudyHeader): string =>
  [person.surname, person.name].filter(Boolean).join(' ') || rawName;

/** A study's document: its data, then its images one below the other. */
export interface StudyReport {
  study: StudyHeader;
  /** JPEG files. */
  pictures: { path: string; size: number }[];
  /** The number of images that couldn't be read. */
  unread: number;
  /**
   * Independent of the unread count: each adds its own warning, so both lines can appear together.
   */
  isIncomplete: boolean;
}

/** The web page of the report, or of a piece of it, of which only the first begins with the study's data. */
export const reportPage = (jpegs: readonly Uint8Array[], report: StudyReport | null): string =>
  String(html`<!doctype html><html lang="fr"><meta charset="utf-8"><style>
@page { size: A4; margin: 24px }
body { margin: 0; font: 11pt/1.5 system-ui, sans-serif; color: #111 }
header { margin-bottom: 12px; padding-bottom: 12px; border-bottom: 1px solid #ccc }
h1 { margin: 0 0 6px; font-size: 15pt }
header div { font-size: 9pt }
img { display: block; max-width: 100%; max-height: 284mm; margin-bottom: 12px; break-inside: avoid }
</style>${report && headOf(report)}${jpegs.map(
    (jpeg) => html`<img alt="" src="data:image/jpeg;base64,${raw(Buffer.from(jpeg).toString('base64'))}">`,
  )}</html>`);

function headOf({ study, unread, isIncomplete }: StudyReport) {
  const { person, takenOn, modality, description } = study;
  const facts = [
    ['Patient :', patientNameIn(study)],
    ['Date de naissance :', printedDay(person.birthDateIso)],
    ['Date de l’examen :', printedDay(takenOn)],
    ['Modalité :', modality],
    ...(description ? [['Description :', description]] : []),
  ];
  // Each condition gives either a text or false, and the filter keeps the texts. Comparing with 0
  // matters here: a bare count of 0 would pass the filter and be printed. With 2 unread images and
  // none incomplete, one line remains.
  const warnings = [
    unread > 0 && `Images reçues mais illisibles, absentes de ce document : ${unread}.`,
    isIncomplete && 'Au moins une image est arrivée incomplète.',
  ].filter((text) => text !== false);
  return html`<header><h1>${titleOf(modality).title}</h1>
${facts.map(([label, value]) => html`<div><b>${label}</b> ${value}</div>`)}
${warnings.map((text) => html`<div><b>${text}</b></div>`)}
</header>`;
}
