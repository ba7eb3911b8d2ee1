/*
 * Prints the request on two pages: the doctor's answers on the first, the attestation and a block
 * for the authorities on the second. Cells are placed by hand, with tops, heights and widths as
 * plain numbers, and a full row is 191 wide. On the first page each block starts where the one
 * above ends, so changing one height means moving all that follow. Answers come from the row's
 * data, while the option labels come from the vocabulary shared with the form.
 */
import { recordKinds } from '../../../records/kinds.ts';
import { chosenOf, icd10CodesOf } from '../../forms/field-values.ts';
import type { JsonRow } from '../../pages/columns.ts';
import { bold, type Cell, cellRow, prescriptionPage, tick } from '../../pages/prescription-cells.ts';
import { dataOf, dateText, textsOf, valueAt } from '../../pages/values.ts';
import {
  attestationHeading,
  attestations,
  durationOf,
  heavyEquipmentList,
  transferAbroadTitle,
  transferDurationUnits,
  transferTreatmentKinds,
} from './vocabulary.ts';

type Data = Record<string, unknown>;

/** The request for the prior authorisation of a treatment abroad. The doctor signs on its second page. */
export const { render, tooLong } = prescriptionPage((row: JsonRow) => {
  // The data is taken out once and passed to both pages. For the date, the row's own created_at
  // goes first, and the one in the data is used when that is null or undefined.
  const data = dataOf(row);
  const { remarques, createdAt } = textsOf(data, ['remarques', 'createdAt']);
  return {
    formCode: recordKinds.demandesTransfertEtranger.formCode,
    title: transferAbroadTitle,
    style: 'request',
    created_at: row.created_at ?? createdAt,
    remarques,
    pages: [firstPage(data), [...attestationZone(data), ...cnsOpinionZone(60)]],
  };
});

const grey = 'background:#eee';
const heading = { size: 8, look: { lines: '', style: 'font-weight:bold' } };

/** A heading, and under it a text that shrinks to fit. */
const zone = (top: number, height: number, title: string, text: string, field: string): Cell[] => [
  ...cellRow([0, top, 5], [191, title, heading]),
  ...cellRow([0, top + 5, height - 5], [191, text, { field }]),
];

const transport = (isAttached: boolean) =>
  `6) Moyen de transport si le déplacement par un moyen de transport public est contre-indiqué du point de vue médical : En cas de demande pour un transport en série ou pour un transport simple et non-urgent en ambulance, veuillez s.v.p. joindre une ordonnance médicale au présent formulaire conformément aux dispositions prévues au chapitre 11 du Titre II de la 1ère partie des statuts de la Caisse nationale de santé ( ${tick(isAttached, 'Ordonnance médicale demandant un mode de transport autre que le transport public')})`;

/**
 * The blocks meet exactly: 92.5 + 21 = 113.5, then 120.5 + 26 = 146.5 and 146.5 + 44 = 190.5, and
 * the grid of six rows of 6 ends at 226.5, where the transport paragraph starts.
 */
function firstPage(data: Data): Cell[] {
  const texts = textsOf(data, ['prestataire', 'equipementsAutres', 'motivation']);
  const chosen = chosenOf({ options: heavyEquipmentList }, data.equipements);
  // Filtering the list, rather than mapping the chosen codes, prints the equipment in list order,
  // whatever order it was ticked in.
  const equipment = heavyEquipmentList
    .filter(({ value }) => chosen.includes(value))
    .map(({ label }) => label);
  const report = tick(data.rapportMedicalAnnexe === true, 'Rapport médical en annexe');
  return [
    ...zone(
      92.5,
      21,
      '1) Nom, adresse et désignation précise du prestataire appelé à donner les soins à l’étranger',
      texts.prestataire,
      'prestataire',
    ),
    ...cellRow(
      [0, 113.5],
      [
        72,
        '2) Diagnostic précis (CIM-10 ou plus récente) :',
        { ...heading, look: { ...heading.look, lines: 'b' } },
      ],
      [119, icd10CodesOf(data.diagnosticIcd10).join(', '), { field: 'diagnosticIcd10' }],
    ),
    ...zone(
      120.5,
      26,
      '3) Équipements médicaux et appareils hautement spécialisés et coûteux',
      [...equipment, texts.equipementsAutres].filter(Boolean).join(' ; '),
      'equipementsAutres',
    ),
    ...zone(
      146.5,
      44,
      `4) Motivation exposant les faits et critères justifiant le traitement (${report})`,
      texts.motivation,
      'motivation',
    ),
    ...treatmentGrid(data, 190.5),
    ...cellRow(
      [0, 226.5, 20],
      [
        191,
        transport(data.ordonnanceTransportJointe === true),
        { size: 8, look: { lines: 'lrb', style: `${grey};text-align:justify` } },
      ],
    ),
  ];
}

/**
 * Makes a header row and one row per kind, ticked or not. With top 190.5 the first kind sits at
 * 196.5 and the fifth at 220.5.
 */
function treatmentGrid(data: Data, top: number): Cell[] {
  const rows = Object.entries(transferTreatmentKinds).flatMap(([key, label], at) => {
    const isSelected = valueAt(data, `traitements.${key}.selected`) === true;
    // Blank for a kind that isn't ticked, so a date or duration still stored for it doesn't reach
    // the paper. Its unit then finds no match and stays blank too.
    const value = (name: string) =>
      isSelected ? String(valueAt(data, `traitements.${key}.${name}`) ?? '') : '';
    const unit = transferDurationUnits.find((each) => each.value === value('intervalle'));
    return cellRow(
      [0, top + 6 * (at + 1), 6],
      [92, tick(isSelected, label.french)],
      [49, dateText(value('dateDebut'))],
      [27, durationOf(value('duree'))],
      [23, unit?.label.french ?? ''],
    );
  });
  const header = cellRow(
    [0, top, 6],
    [92, '5) Nature du traitement', bold],
    [49, 'Date prévue du début (si connue)'],
    [27, 'Durée probable :'],
    [23, 'Intervalle'],
  );
  // The size comes after the spread, so 8 replaces any size that a cell already has.
  return [...header, ...rows].map((cell) => ({ ...cell, size: 8 }));
}

/**
 * The sentences start at 16, 23 and 30, above the next block at 60. At most one is ticked, since
 * attestation is compared with each value in turn and the values differ.
 */
const attestationZone = ({ attestation }: Data): Cell[] => [
  ...cellRow([0, 8], [191, attestationHeading.french, heading]),
  ...attestations.flatMap(({ value, label }, at) =>
    cellRow([3, 16 + 7 * at], [188, tick(attestation === value, label.french), { look: { lines: '' } }]),
  ),
];

/** For the CNS and the CMSS to fill in. */
function cnsOpinionZone(top: number): Cell[] {
  // The letters name the sides to draw. A frame leaves out the side it shares with a neighbour:
  // the second and third omit l and the bottom one omits t, so no border is drawn twice.
  const frame = (left: number, from: number, width: number, height: number, lines: string): Cell => ({
    place: [left, top + from, width, height],
    text: '',
    look: { lines, style: grey },
  });
  // The width is cut so that a label stays within 191: starting at 150.1 it is 40.9 wide instead
  // of 80.
  const label = (left: number, from: number, text: string, isBold = false): Cell => ({
    place: [left, top + from, Math.min(80, 191 - left), 5],
    text,
    size: 8,
    look: isBold ? heading.look : { lines: '' },
  });
  // No-break spaces hold the gap open, as HTML by default collapses ordinary ones. The boxes are
  // fixed text, to be ticked by hand, and don't depend on the data.
  const yesOrNo = '☐ Oui\u00a0\u00a0\u00a0☐ Non';
  return [
    frame(0, 0, 82, 24, 'trbl'),
    frame(82, 0, 24, 24, 'trb'),
    frame(106, 0, 85, 24, 'trb'),
    frame(0, 24, 191, 56, 'rbl'),
    label(0, 0.5, 'Avis administratif de la CNS', true),
    label(106.2, 0.5, 'Date', true),
    label(150.1, 0.5, 'Signature', true),
    label(0, 8, 'Conditions de prise en charge administratives remplies'),
    label(82, 8, yesOrNo),
    label(0, 15.6, 'Prestataire conventionné'),
    label(82, 15.6, yesOrNo),
    label(0, 25.2, 'Avis médical du CMSS', true),
    label(0, 30, '☐ Accord\u00a0\u00a0\u00a0\u00a0☐ Refus'),
    label(0, 39.5, 'Motivation', true),
  ];
}
