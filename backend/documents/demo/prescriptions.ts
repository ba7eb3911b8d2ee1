/*
 * Supplies made-up contents for the paramedical forms, keyed by document kind. Dates inside a form
 * are counted from the given day: for 1 January, a stay 45 days later starts on 15 February. Forms
 * with a list of acts get it from oneAct as JSON text, where the extra fields are spread last and
 * so replace the default nombre of 10, as the dietician's 4 does. The satisfies at the end checks
 * each form against the body of its own kind, and still lets the result's type show exactly which
 * kinds are filled.
 */
import { addDays } from '#shared/dates.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { BodyOf } from '#shared/documents/pages/row-of.ts';

/** The codes have their profession's shape, but only the dietician's are in the sample nomenclature. */
const oneAct = (code: string, label: string, more: object = {}) => ({
  actes: JSON.stringify([{ code, label, nombre: 10, ...more }]),
});
/**
 * Spread into the act itself, not into the form around it. It has no nombre, so the acts that use
 * it keep the default of 10.
 */
const weekly = { frequence: '1', frequenceIntervalle: '2', duree: '10', dureeIntervalle: '2' };

/** A filled form of every paramedical prescription, written on that day. */
export const samplePrescriptions = (day: string) =>
  ({
    imagerie: {
      examen: 'IRM du genou droit',
      clinicalContext: 'Entorse il y a trois semaines, blocages et épanchement persistants.',
      diagnosisPurpose: 'Lésion méniscale ?',
      previousExamsDetails: 'Radiographie sans fracture',
    },
    kine: {
      typeOrdonnance: 1,
      typeTraitement: 1,
      traitement: 'ZK10',
      zk10BodyPart: 'Genou droit',
      number: 8,
      frequency: '2',
      dateExpiration: addDays(day, 180),
    },
    compression: {
      diagnosticMedical: 'Insuffisance veineuse chronique',
      lines: [
        {
          model: 'basJarret',
          side: 'bilateral',
          nombre: '2',
          tricotage: 'circulaire',
          degre: '20',
          dureeHeures: '12',
        },
      ],
    },
    aidesVisuelles: {
      data: JSON.stringify({
        lunettes: {
          deLoin: { od: { sphere: '-1,25', cylindre: '-0,50', axe: '90' }, og: { sphere: '-1,00' } },
          indicationMedicale: 'Myopie',
        },
      }),
    },
    sageFemme: oneAct('VSF0', 'Visite à domicile (exemple)', {
      ...weekly,
      justification: 'Suivi de l’allaitement',
    }),
    psycho: oneAct('Y0', 'Séance de psychomotricité (exemple)', weekly),
    ortho: oneAct('Q0', 'Séance d’orthophonie (exemple)', weekly),
    dietetique: oneAct('ZD13', 'Consultation diététique de suivi', { nombre: 4 }),
    psychotherapie: { ...oneAct('SP0', 'Séance de psychothérapie (exemple)'), disclaimer: true },
    soinsInfirmiers: oneAct('N0', 'Injection (exemple)', {
      nombre: '10',
      medicament: 'Énoxaparine',
      dosage: '40 mg',
    }),
    rapportR1: { disclaimer: true, remarques: 'Bilan cardiologique' },
    demandesTransfertEtranger: {
      data: {
        prestataire: 'Clinique universitaire, service d’orthopédie\nTrèves, Allemagne',
        diagnosticIcd10: ['M17.1'],
        equipements: ['20'],
        motivation: 'Reprise d’une intervention faite dans ce service.',
        traitements: {
          stationnaire: { selected: true, dateDebut: addDays(day, 45), duree: '8', intervalle: 'jours' },
        },
        attestation: 'c',
      },
    },
  }) satisfies { [Kind in DocumentKind]?: BodyOf<Kind> };
