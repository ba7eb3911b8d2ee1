/*
 * What MediPro writes as a number. No list was at hand: these entries are plain guesses, and an unknown number is
 * imported as it is written.
 */

/** The fields of a certificate that are worth a line, by its type: the variable's number and its label. */
export const certificateFields: Readonly<Record<number, readonly [number, string][]>> = {
  1: [
    [1, 'Motif'],
    [2, 'Du'],
    [3, 'Au'],
  ],
};

/** What the numbers on a prescription of physiotherapy stand for, by column. */
export const kineLabels: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  KINE_type_ordonnace: { 1: 'Ordonnance initiale', 2: 'Prolongation' },
  KINE_type_traitement: { 1: 'Traitement individuel', 2: 'Traitement en groupe' },
};
