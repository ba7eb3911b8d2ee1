import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addDays, printedDay } from '#shared/dates.ts';
import { euros } from '#shared/money.ts';
import { Dice } from '../../core/demo-practice.ts';
import type { PatientCard } from '../../patients/patients.ts';
import { type SampleRow, type SampleTables, writeTables } from './write-tables.ts';

export interface SampleDoctor {
  firstName: string;
  lastName: string;
  providerCode: string;
}

export interface SamplePerson {
  card: PatientCard;
  /** The index of the doctor whose patient he is. */
  doctor: number;
  isDeleted?: boolean;
}

/** What the export holds, to be compared with what an import makes of it. */
export interface SampleCounts {
  people: number;
  visits: number;
  invoices: number;
  scans: number;
  missingScans: number;
}

/**
 * Writes a MediPro export: each person with visits, papers, scans, lab values and an invoice. Some scans are missing,
 * and some lie in two folders.
 */
export function writeMediproSample(
  folder: string,
  form: 'xlsx' | 'csv' | 'xml',
  { doctors, people }: { doctors: readonly SampleDoctor[]; people: readonly SamplePerson[] },
): SampleCounts {
  const dice = new Dice(people.length);
  const isArchive = form !== 'xlsx';
  const counts = { people: people.length, visits: 0, invoices: 0, scans: 0, missingScans: 0 };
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
    tables[table] ??= [];
    tables[table].push(row);
  };
  const scans = join(folder, 'scans');
  mkdirSync(join(scans, 'copie'), { recursive: true });

  for (const [index, { card, doctor, isDeleted }] of people.entries()) {
    const id = index + 1;
    const owned = { PATIENT_ID_: id, DA_OWNER: doctor + 1 };
    const days = Array.from({ length: dice.between(1, 3) }, () =>
      addDays('2024-01-01', dice.between(0, 900)),
    ).sort();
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
    for (const [number, day] of days.entries()) {
      counts.visits++;
      add('consultation', {
        id_consultation: counts.visits,
        ...owned,
        ch_date: printedDay(day),
        Plaintes: dice.oneOf(['Toux depuis trois jours', 'Contrôle; tout va bien', 'Douleurs "en barre"']),
        Examen: 'Auscultation normale\nGorge rouge',
        Diagnostic: dice.oneOf(['Bronchite', 'Hypertension']),
        TA_sys: dice.between(11, 15),
        TA_dia: dice.between(7, 9),
        Poids: dice.between(50, 95),
      });
      if (number) continue;
      counts.invoices++;
      const total = euros(4930);
      add('facture', {
        id_facture: counts.invoices,
        ...owned,
        num_facture: `F${String(counts.invoices).padStart(6, '0')}`,
        date_facture: printedDay(day),
        TYPEFACTURE_ID_: 1,
        prix_total: total,
        reste_a_payer: '0,00',
        cloture: true,
        imprime: true,
      });
      add('fact_lignes', {
        id_fact_lignes: counts.invoices,
        FACTURE_ID_: counts.invoices,
        Code: 'C1',
        Libelle: 'Consultation',
        Quantite: 1,
        Total_Ligne: total,
      });
      add('paiement', {
        id_releve_compte: counts.invoices,
        FACTURE_ID_: counts.invoices,
        date_paiement: printedDay(addDays(day, 10)),
        montant: total,
        mode_paiement: 'virement',
        COMPTE_ID_: 1,
      });
    }
    const day = printedDay(days[0]);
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
    if (index % 5 === 0) {
      add('ttt_chronique', { id_traitement_chronique: id, ...owned, date_creation: day });
      add('nn_ttt_chron', { id_nn: id, TRAITEMENT_ID_: id, nom: 'AMLODIPINE 5 mg', posologie: '1-0-0' });
    }
    if (index % 3 === 0) {
      const name = `${id.toString(16).toUpperCase().padStart(8, '0')}.PDF`;
      add('ext_docs', {
        id_ext_document: id,
        DA_OWNER: doctor + 1,
        titre: 'Rapport de radiologie',
        nom_originale: name,
        Date_Doc: day,
      });
      add('nn_docs_attach', { DOCUMENT_ID_: id, TABLE_ID_: 1, FICHE_ID_: id, PATIENT_ID_: id });
      if (index % 30 === 9) counts.missingScans++;
      else {
        counts.scans++;
        writeFileSync(join(scans, name), samplePdf(id));
        if (index % 30 === 3) writeFileSync(join(scans, 'copie', name), samplePdf(id));
      }
    }
    if (isArchive && index % 4 === 1) {
      add('ordonnances', { id_ordonnances: id, ...owned, date_creation: day });
      add('nn_ordonnance', { id_nn: id, TRAITEMENT_ID_: id, nom: 'PARACETAMOL 1 g', posologie: '1-1-1' });
      add('analyses', {
        ID_analyse: id,
        PATIENT_ID_: id,
        CodeLabUCM: '70000001',
        CodePhysicianUCM: doctors[doctor]!.providerCode,
        ExaminationDate: day,
        ReferenceValue: `A/${id}`,
        ExaminationStatus: 'Final',
      });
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
  if (isArchive) add('laboratoires', { CodeLabUCM: '70000001', OrganisationName: 'Laboratoire Exemple' });
  writeTables(folder, form, tables);
  return counts;
}

/** A page without text: its number makes each file another one. */
const samplePdf = (number: number): string =>
  `%PDF-1.4\n% ${number}\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]>>endobj\ntrailer<</Root 1 0 R>>\n%%EOF\n`;
