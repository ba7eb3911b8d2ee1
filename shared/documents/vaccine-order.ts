/*
 * Lays out the order form for vaccines as a one-sheet document and tells which of its texts are
 * too long for their blanks. The product lists set the rows and their order, and each product's
 * key finds its quantity in the order. The printing and the length check share `roomOf`, so both
 * go by the same limits.
 */
import { html } from './html.ts';
import {
  blank,
  caption,
  entry,
  formRow,
  formSheet,
  formTitle,
  isTooLong,
  section,
} from './pages/plain-form.ts';
import type { PrintedDocument } from './print.ts';

/**
 * Serves both as the heading on the sheet and as the title of the document.
 */
export const vaccineOrderTitle = 'Commandes de vaccins et produits d’immunisation passive';

/** The widths of the texts' blanks, in millimetres. */
const widths = { nomPrenom: 149.81, adresse: 158.36, horaires: 139.73, jourFermeture: 113.71 };
/**
 * Taken from `widths`, so a new text needs a width there before it can be part of an order.
 */
export type OrderText = keyof typeof widths;

/** The quantities are by product key. */
export type VaccineOrderForm = Record<OrderText, string> &
  Record<'doses' | 'flacons', Record<string, string>>;

export interface VaccineProduct {
  /**
   * Looks up the quantity in `doses` or `flacons`; after a renaming, quantities under the old key
   * would no longer be printed.
   */
  key: string;
  /** Printed in bold. */
  name: string;
  /**
   * Follows the name in normal weight.
   */
  detail?: string;
}

/** Named by disease: the official list of brands wasn't at hand. */
export const vaccineDoseProducts: readonly VaccineProduct[] = [
  {
    key: 'hexavalent',
    name: 'Hexavalent',
    detail: '(diphtérie, tétanos, coqueluche, polio, Hib, hépatite B)',
  },
  { key: 'dtcp', name: 'Diphtérie, tétanos, coqueluche, polio', detail: '(rappel)' },
  { key: 'rotavirus', name: 'Rotavirus' },
  { key: 'pneumocoque', name: 'Pneumocoque' },
  { key: 'meningocoqueB', name: 'Méningocoque B' },
  { key: 'meningocoqueAcwy', name: 'Méningocoque ACWY' },
  { key: 'rorv', name: 'Rougeole, oreillons, rubéole, varicelle' },
  { key: 'hepatiteB', name: 'Hépatite B' },
  { key: 'hpv', name: 'Papillomavirus humain' },
  { key: 'vrs', name: 'Virus respiratoire syncytial', detail: '(immunisation passive du nourrisson)' },
];

/**
 * Counted in vials, so these keys are looked up in `flacons` and not in `doses`.
 */
export const vaccineVialProducts: readonly VaccineProduct[] = [
  {
    key: 'comirnatyAdultes',
    name: 'COMIRNATY XFG Adultes (+12 ans)',
    detail: 'Pfizer (Covid-19), flacon de 6 doses',
  },
  {
    key: 'comirnatyPediatrique',
    name: 'COMIRNATY XFG Pédiatrique (6 mois -11 ans)',
    detail: 'Pfizer (Covid-19), flacon de 6 doses',
  },
  { key: 'mresvia', name: 'mRESVIA', detail: 'Moderna (virus respiratoire syncitial, personnes âgées)' },
];

/** Keeps up to four digits, without leading zeros. */
export const normalizeOrderQuantity = (typed: string): string =>
  typed.replace(/\D/g, '').replace(/^0+/, '').slice(0, 4);

const roomOf = (name: OrderText) => ({ width: widths[name], smallest: 7 });

/**
 * Returns the names in the order of `widths`, or an empty list if every text fits.
 */
export const vaccineOrderOverflowFields = (order: VaccineOrderForm): OrderText[] =>
  (Object.keys(widths) as OrderText[]).filter((name) => isTooLong(order[name], roomOf(name)));

export function renderVaccineOrder(order: VaccineOrderForm): PrintedDocument {
  // Ties a label to its text and to the room of the same name, so the three can't be mixed up.
  const ruled = (label: string, name: OrderText) => formRow(entry(label, order[name], roomOf(name)));
  // Every product gets a row, ordered or not; one without a quantity passes undefined to `blank`.
  const rows = (products: readonly VaccineProduct[], quantities: Record<string, string>) =>
    products.map(({ key, name, detail }) =>
      formRow(blank(quantities[key], { width: 12 }), caption(html`<b>${name}</b> ${detail}`)),
    );
  // The last section has a heading and no rows of its own.
  const sheet = formSheet([
    formTitle(vaccineOrderTitle),
    ruled('Nom, prénom', 'nomPrenom'),
    ruled('Adresse', 'adresse'),
    ruled('Heures d’ouverture', 'horaires'),
    ruled('Jour de fermeture', 'jourFermeture'),
    section('Nombre de doses'),
    rows(vaccineDoseProducts, order.doses),
    section('Nombre de flacons'),
    rows(vaccineVialProducts, order.flacons),
    section('Date, cachet et signature'),
  ]);
  return { title: vaccineOrderTitle, sheets: [sheet] };
}
