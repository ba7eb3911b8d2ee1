import { addDays } from '#shared/dates.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { BodyOf } from '#shared/documents/pages/row-of.ts';
import { samplePrescriptions } from './prescriptions.ts';
import { requestSamples } from './request-samples.ts';

/** A filled form of every kind, for a certificate written on that day. The demo, the tests and the bench use them. */
export const sampleBodies = (day: string): { [Kind in DocumentKind]: BodyOf<Kind> } => ({
  ...samplePrescriptions(day),
  certTravail: {
    startDateOfWorkIncapacity: day,
    endDateOfWorkIncapacity: addDays(day, 4),
    authorizedLeave: true,
    icd10Code: 'J06.9',
  },
  certFamiliales: {
    patientType: 'minor',
    parentPatientLastName: 'Weber',
    parentPatientFirstName: 'Anne',
    parentBirthDate: '1988-04-12',
    startDateOfIncapacity: day,
    endDateOfIncapacity: addDays(day, 2),
  },
  certMaternite: { estimatedDueDate: addDays(day, 77) },
  certPresence: {
    consultationFromHour: '09:20',
    consultationToHour: '09:50',
    accompaniedByName: 'Anne Weber',
  },
  certScolaire: {
    fromDate: day,
    toDate: addDays(day, 2),
    isIncapSchool: true,
    isIncapSport: true,
    isIncapMaisonRelais: true,
    reasonMaladie: true,
  },
  certDriving: {
    taille: '170 cm',
    poids: '82 kg',
    etatGeneral: 'Bon',
    diabete: true,
    diabeteTraitement: 'Metformine 850 mg, matin et soir',
    acuiteOdAvec: '10/10',
    acuiteOgAvec: '9/10',
    acuiteBinoAvec: '10/10',
    examenClinique: 'Examen cardio-pulmonaire et neurologique sans particularité.',
    restrictionLunettes: true,
    aptitude: 'apte',
    categoriePermis: 'B',
  },
  certForeigner: {
    patientCountryOrigin: 'Canada',
    patientStayPurpose: 'Travail salarié',
    quarantineExempt: true,
    toxicomaniaExempt: true,
    stayPurposeHealthExempt: true,
    psychoMentalExempt: true,
    meetsConditions: true,
    signatureDate: day,
    pressionArterielle: '120/80 mmHg',
    examenGeneral: 'Sans particularité',
  },
  certArmee: {},
  ...requestSamples(day),
  certCureMondorf: {
    data: {
      cureRhumatismes: true,
      pathologie: 'Gonarthrose droite',
      symptomes: 'Douleurs à la marche et dans les escaliers',
      therapie: 'Antalgiques, kinésithérapie',
      antecedentsMedicaux: 'Diabète de type 2\nHypertension artérielle',
      antecedentsChirurgicaux: 'Cholécystectomie',
      traitement: 'Metformine 850 mg\nRamipril 5 mg',
    },
  },
  certSchengen: {
    data: {
      documentIdentite: 'X0000000',
      lieuNaissance: 'Ettelbruck',
      nationalite: 'Luxembourgeoise',
      voyageDebut: addDays(day, 10),
      voyageFin: addDays(day, 19),
      validiteDebut: addDays(day, 10),
      validiteFin: addDays(day, 19),
      medicaments: [
        {
          nomCommercial: 'Morphine LP',
          presentation: 'Comprimés',
          substance: 'Sulfate de morphine',
          concentration: '10 mg',
          modeEmploi: '1 comprimé matin et soir',
          quantiteTotale: '200 mg',
          dureePrescription: '10',
        },
      ],
    },
  },
});
