/*
 * Builds all tables in memory from the people of `samplePractice`, then hands them to
 * `writeTables`, which writes them in the chosen form. Scan files are the exception: they go to
 * disk during the loop, into folders made beforehand. The index of a person decides which extras
 * he gets, so the same list gives the same spread of letters, allergies and treatments. Rows refer
 * to each other by the person's `id` wherever he has at most one of a kind.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addDays, printedDay } from '#shared/dates.ts';
import { euros } from '#shared/money.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import { type SampleCounts, type SampleDoctor, type SamplePerson, samplePractice } from './practice.ts';
import { type SampleRow, type SampleTables, writeTables } from './write-tables.ts';

/**
 * Writes a MediPro export: each person with visits, papers, scans, lab values and an invoice. Some scans are missing,
 * and some lie in two folders.
 */
export function writeMediproSample(
  folder: string,
  form: 'xlsx' | 'csv' | 'xml',
  { doctors, people }: { doctors: readonly SampleDoctor[]; people: readonly SamplePerson[] },
): SampleCounts {
  // `samplePractice` uses a Dice of its own and has finished drawing before the first draw here.
  // Draws added below therefore leave the visits as they are.
  const dice = new Dice(people.length);
  // Only csv and xml get prescriptions, lab values and laboratories.
  const isArchive = form !== 'xlsx';
  const { files, counts } = samplePractice(people);
  // Counts on over all people, since somebody may have several visits and his `id` would not be
  // unique.
  let visitId = 0;
  const tables: SampleTables = {
    utilisateurs: doctors.map(({ firstName, lastName, providerCode }, index) => ({
      id_users: index + 1,
      username: lastName.toLowerCase(),
      firstname: firstName,
      lastname: lastName,
      no_practicien: providerCode,
    })),
    compte: [{ id_compte: 1, Nom: 'Compte cabinet', Banque: 'BCEELULL', Numero: 'LU280019400644750000' }],
  };
  const add = (table: string, row: SampleRow) => {
    // A table begins with its first row. One that nobody needs has no entry, and so no file.
    tables[table] ??= [];
    tables[table].push(row);
  };
  const scans = join(folder, 'scans');
  mkdirSync(join(scans, 'copie'), { recursive: true });

  for (const [index, { id, card, doctor, isDeleted, visits, invoiced, scan }] of files.entries()) {
    // `doctor` counts from 0 and `id_users` from 1, so doctor 0 is owner 1.
    const owned = { PATIENT_ID_: id, DA_OWNER: doctor + 1 };
    add('patient', {
      id_patients: id,
      matricule: card.noMatricule ? '' : (card.matricule ?? ''),
      Nom: card.surname,
      Nomjf: card.maidenName,
      Prenom: card.name,
      date_naissance: printedDay(card.birthDate),
      sexe: card.sex === 'male' ? 'M' : card.sex === 'female' ? 'F' : '',
      adresse: `${dice.between(1, 90)}, rue de l’Église`,
      CP: 'L-1234',
      Ville: 'Luxembourg',
      Pays: 'LUXEMBOURG',
      GSM: card.phone,
      Important: index % 5 ? '' : 'Hypertension artérielle',
      ANT_medicaux: index % 7 ? '' : 'Asthme dans l’enfance',
      delete: !!isDeleted,
    });
    for (const [number, { day, reason, diagnosis }] of visits.entries()) {
      add('consultation', {
        id_consultation: ++visitId,
        ...owned,
        ch_date: printedDay(day),
        Plaintes: reason,
        Examen: 'Auscultation normale\nGorge rouge',
        Diagnostic: diagnosis,
        TA_sys: dice.between(11, 15),
        TA_dia: dice.between(7, 9),
        Poids: dice.between(50, 95),
      });
      // Only the first visit is invoiced. This keeps `id` unique in the three tables below and
      // agrees with the single invoice per person in the counts.
      if (number) continue;
      // Invoice, line and payment share this text, so the payment covers the whole invoice and
      // '0,00' remains to pay.
      const total = euros(invoiced);
      add('facture', {
        id_facture: id,
        ...owned,
        num_facture: `F${String(id).padStart(6, '0')}`,
        date_facture: printedDay(day),
        TYPEFACTURE_ID_: 1,
        prix_total: total,
        reste_a_payer: '0,00',
        cloture: true,
        imprime: true,
      });
      add('fact_lignes', {
        id_fact_lignes: id,
        FACTURE_ID_: id,
        Code: 'C1',
        Libelle: 'Consultation',
        Quantite: 1,
        Total_Ligne: total,
      });
      add('paiement', {
        id_releve_compte: id,
        FACTURE_ID_: id,
        date_paiement: printedDay(addDays(day, 10)),
        montant: total,
        mode_paiement: 'virement',
        COMPTE_ID_: 1,
      });
    }
    const day = printedDay(visits[0]!.day);
    // `String.raw` keeps the backslashes of the RTF. Without it, `\r` of `\rtf1` would become a
    // carriage return.
    if (index % 4 === 0)
      add('lettres', {
        id_lettre: id,
        ...owned,
        date_creation: day,
        MED2_NOM: 'Dr Weber',
        texte_lettre: String.raw`{\rtf1 Cher confr\'e8re,\par merci de recevoir ce patient.}`,
      });
    if (index % 6 === 0) add('allergie', { id_allergie: id, ...owned, Remarque: 'Pénicilline' });
    if (index % 6 === 1) add('vaccin', { ...owned, date: day, vaccin: 'Grippe' });
    // The same people whose `Important` names hypertension. The drug finds its treatment through
    // `TRAITEMENT_ID_`.
    if (index % 5 === 0) {
      add('ttt_chronique', { id_traitement_chronique: id, ...owned, date_creation: day });
      add('nn_ttt_chron', { id_nn: id, TRAITEMENT_ID_: id, nom: 'AMLODIPINE 5 mg', posologie: '1-0-0' });
    }
    if (scan) {
      const { name, bytes, place } = scan;
      // This row names no patient; only the one in `nn_docs_attach` ties the document to him. Both
      // are written for a missing scan too.
      add('ext_docs', {
        id_ext_document: id,
        DA_OWNER: doctor + 1,
        titre: 'Rapport de radiologie',
        nom_originale: name,
        Date_Doc: day,
      });
      add('nn_docs_attach', { DOCUMENT_ID_: id, TABLE_ID_: 1, FICHE_ID_: id, PATIENT_ID_: id });
      if (place !== 'missing') writeFileSync(join(scans, name), bytes);
      if (place === 'twice') writeFileSync(join(scans, 'copie', name), bytes);
    }
    // Remainder 1 keeps these people apart from those with a letter, who have remainder 0.
    if (isArchive && index % 4 === 1) {
      add('ordonnances', { id_ordonnances: id, ...owned, date_creation: day });
      add('nn_ordonnance', { id_nn: id, TRAITEMENT_ID_: id, nom: 'PARACETAMOL 1 g', posologie: '1-1-1' });
      // The doctor is given by his provider code instead of `DA_OWNER`, so `doctor` must be a
      // valid index here.
      add('analyses', {
        ID_analyse: id,
        PATIENT_ID_: id,
        CodeLabUCM: '70000001',
        CodePhysicianUCM: doctors[doctor]!.providerCode,
        ExaminationDate: day,
        ReferenceValue: `A/${id}`,
        ExaminationStatus: 'Final',
      });
      // The values are texts, with a decimal comma and a '<' that no number could hold. The
      // semicolon in `Titre` makes the csv writer quote it. `ID_resultat` is worked out before
      // `add` creates or extends the table, hence the `?.`: the first two are 1 and 2.
      for (const [test, value] of [
        ['Hémoglobine', '14,1'],
        ['Créatinine', '< 0,9'],
      ])
        add('resultats', {
          ID_resultat: (tables.resultats?.length ?? 0) + 1,
          ANALYSE_ID_: id,
          Titre: 'Sang; général',
          DescriptionInternal: test,
          ResultValue: value,
          Unit: 'g/dl',
        });
    }
  }
  // Has the code that each analysis refers to.
  if (isArchive) add('laboratoires', { CodeLabUCM: '70000001', OrganisationName: 'Laboratoire Exemple' });
  writeTables(folder, form, tables);
  return counts;
}
