import { printedDay } from '#shared/dates.ts';
import { html, raw } from '#shared/documents/html.ts';
import type { StudyHeader } from './header.ts';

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
const titleOf = (modality: string): Omit<Title, 'modalities'> =>
  titles.find(({ modalities }) => modalities.includes(modality)) ?? {
    title: 'Examen DICOM',
    fileName: 'Examen DICOM',
  };

export const fileNamePrefixOf = (modality: string): string => titleOf(modality).fileName;

/** The page that becomes a study's document: its data, then its images one below the other. */
export function studyReport(
  study: StudyHeader,
  jpegs: readonly Uint8Array[],
  missing: { unread: number; isIncomplete: boolean },
): string {
  const { person, rawName, takenOn, modality, description } = study;
  const facts = [
    ['Patient :', [person.surname, person.name].filter(Boolean).join(' ') || rawName],
    ['Date de naissance :', printedDay(person.birthDateIso)],
    ['Date de l’examen :', printedDay(takenOn)],
    ['Modalité :', modality],
    ...(description ? [['Description :', description]] : []),
  ];
  const warnings = [
    missing.unread > 0 && `Images reçues mais illisibles, absentes de ce document : ${missing.unread}.`,
    missing.isIncomplete && 'Au moins une image est arrivée incomplète.',
  ].filter((text) => text !== false);
  const images = jpegs.map(
    (jpeg) => html`<img alt="" src="data:image/jpeg;base64,${raw(Buffer.from(jpeg).toString('base64'))}">`,
  );
  return String(html`<!doctype html><html lang="fr"><meta charset="utf-8"><style>
@page { size: A4; margin: 0 }
body { margin: 24px; font: 11pt/1.5 system-ui, sans-serif; color: #111 }
header { margin-bottom: 12px; padding-bottom: 12px; border-bottom: 1px solid #ccc }
h1 { margin: 0 0 6px; font-size: 15pt }
header div { font-size: 9pt }
img { display: block; max-width: 100%; margin-bottom: 12px; break-inside: avoid }
</style><header><h1>${titleOf(modality).title}</h1>
${facts.map(([label, value]) => html`<div><b>${label}</b> ${value}</div>`)}
${warnings.map((text) => html`<div><b>${text}</b></div>`)}
</header>${images}</html>`);
}
