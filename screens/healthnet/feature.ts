/*
 * Registers HealthNet with the rest of the application: two pages, the texts for refused
 * operations, and additions to the record, the agenda, billing and the demo. Pages and most
 * additions are given as load functions with a dynamic import, so their code is fetched when it is
 * asked for. Hooks and the two visit slots are imported directly and belong to the code that loads
 * with this module. Several entries depend on useIsHealthNetDoctor, which decides whether they
 * appear for the current user.
 */
import { IconPlugConnected, IconUserHeart } from '@tabler/icons-react';
import { feedVisits, queueVisits } from '../agenda/visit-points.ts';
import { daySessions } from '../billing/accounts/session-points.ts';
import { patientFooters } from '../billing/entry/footer-point.ts';
import { newInvoiceDialogs } from '../billing/entry/new-invoice-point.ts';
import { text } from '../data/text.ts';
import { consultationNotes, historyKinds, recordBlocks, recordOverlays } from '../record/extension-points.ts';
import { accountOverlays, demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { FeedVisitSlot, QueueVisitSlot } from './agenda/visit-slots.tsx';
import { useAlertCount, useIsHealthNetDoctor } from './healthnet-doctor.ts';
import { useHealthNetModal } from './modals.ts';
import { usePatientCourses } from './record/courses.ts';

/**
 * Shared by both pages. The import sits inside the function so that registering the feature
 * doesn't load the gate.
 */
const gate = async () => (await import('./healthnet-gate.tsx')).HealthNetGate;

/**
 * The keys under refusals are the codes of refused operations, and a code must match its key
 * exactly to find its text. The text for healthnet:matricule has a {{detail}} placeholder, so it
 * needs that value when translated. Two of the texts, associationShared and server, share their
 * translation keys with the connection problems in exchange-problems.ts and must keep the same
 * French there.
 */
export const healthnet = defineFeature({
  pages: [
    {
      path: '/healthnet',
      title: text('healthNet.title', 'HealthNet'),
      icon: IconUserHeart,
      rail: { id: 'navbar-healthnet', useIsShown: useIsHealthNetDoctor, useCount: useAlertCount },
      needs: 'patients.profile',
      order: 35,
      gate,
      // The module exports its page by name, so the function picks it out; renaming the export
      // means changing it here as well.
      load: async () => (await import('./page/healthnet-page.tsx')).HealthNetPage,
    },
    {
      path: '/settings/healthnet',
      title: text('healthNet.connection.title', 'Connexion HealthNet'),
      icon: IconPlugConnected,
      group: hubGroups.billing,
      about: text('healthNet.connection.about', 'L’échange des demandes et des décomptes avec la CNS'),
      under: '/misc',
      needs: 'settings.access',
      useIsListed: useIsHealthNetDoctor,
      gate,
      // This page is listed under the billing group of the hub instead of the rail, again for the
      // same doctors, and needs the right to the settings where the other page needs the one to
      // patients' profiles.
      load: async () => (await import('./connection/connection-page.tsx')).HealthNetSettingsPage,
    },
  ],
  refusals: {
    'healthnet:locked': text(
      'healthNet.errors.locked',
      'C’est déjà parti ou facturé, et ne peut plus être modifié.',
    ),
    'healthnet:incomplete': text('healthNet.errors.incomplete', 'L’ordonnance n’est pas complète.'),
    'healthnet:scan': text('healthNet.errors.scan', 'Il manque le scan de l’ordonnance.'),
    'healthnet:pdfa': text(
      'healthNet.errors.pdfa',
      'Ce document n’a pas pu être converti pour la CNS. Scannez l’ordonnance à nouveau.',
    ),
    'healthnet:sessionNotAllowed': text(
      'healthNet.errors.sessionNotAllowed',
      'Le patient a déjà une séance ce jour-là.',
    ),
    'healthnet:indemnityNotAllowed': text(
      'healthNet.errors.indemnityNotAllowed',
      'Cette indemnité existe déjà ce jour-là, ou il n’y a pas de séance ce jour-là.',
    ),
    'healthnet:memoBlocked': text(
      'healthNet.errors.memoBlocked',
      'Ces séances ne peuvent pas être facturées ainsi : vérifiez leurs dates et leur ordre.',
    ),
    'healthnet:memoMode': text(
      'healthNet.errors.memoMode',
      'Ces séances ne peuvent pas être facturées de cette façon.',
    ),
    'healthnet:memoSessions': text(
      'healthNet.errors.memoSessions',
      'Une de ces séances est déjà facturée ou n’existe plus.',
    ),
    'healthnet:memoPaid': text('healthNet.errors.memoPaid', 'C’est déjà payé.'),
    'healthnet:price': text('healthNet.errors.price', 'Le tarif de cet acte n’est pas connu à cette date.'),
    'healthnet:facLimit': text(
      'healthNet.errors.facLimit',
      'Le décompte de ce mois est déjà parti. Attendez la réponse de la CNS ou le mois prochain.',
    ),
    'healthnet:facEmpty': text('healthNet.errors.facEmpty', 'Aucun mémoire n’est prêt à être envoyé.'),
    'healthnet:titre': text(
      'healthNet.errors.titre',
      'Le numéro de titre commence par DIE, suivi de 8 chiffres et de 4 chiffres ou lettres.',
    ),
    'healthnet:titreDates': text(
      'healthNet.errors.titreDates',
      'Indiquez la fin de validité du titre ; elle suit son début.',
    ),
    'healthnet:actes': text('healthNet.errors.actes', 'Indiquez au moins un acte.'),
    'healthnet:date': text(
      'healthNet.errors.date',
      'Cette date n’est pas possible : elle est dans le futur, avant l’ordonnance ou après la fin du titre.',
    ),
    'healthnet:billerCode': text(
      'healthNet.errors.billerCode',
      'Le code sous lequel vous facturez doit avoir 8 chiffres.',
    ),
    'healthnet:notFound': text('healthNet.errors.notFound', 'Cet élément n’existe plus.'),
    'healthnet:matricule': text(
      'healthNet.errors.matricule',
      'Il manque le matricule sur la fiche du patient. {{detail}}',
    ),
    'healthnet:executantCode': text(
      'healthNet.errors.executantCode',
      'Votre code prestataire doit avoir 8 chiffres.',
    ),
    'healthnet:doctor': text('healthNet.errors.doctor', 'La fiche du praticien est incomplète.'),
    'healthnet:invalid': text('healthNet.errors.invalid', 'Une des valeurs n’est pas valable.'),
    'healthnet:associationShared': text(
      'healthNet.errors.associationShared',
      'Un autre praticien de ce cabinet utilise déjà ce code d’association. Leurs décomptes se mélangeraient.',
    ),
    'healthnet:prescriberCode': text(
      'healthNet.errors.prescriberCode',
      'Le code du prescripteur n’est pas valable.',
    ),
    'healthnet:server': text('healthNet.errors.server', 'L’adresse du serveur n’est pas valable.'),
  },
  extensions: [
    accountOverlays.add({
      // An overlay for the whole account and not part of the HealthNet page, which would tie it to
      // that page being open.
      load: async () => (await import('./modal-host.tsx')).HealthNetModalHost,
    }),
    recordBlocks.add({
      component: 'cnsOrdonnances',
      label: text('healthNet.course.blockTitle', 'Traitements prescrits'),
      useHasContent: useIsHealthNetDoctor,
      // The component name above identifies the block, while useHasContent is a hook, and so has
      // to follow the rules of hooks wherever it is called.
      load: async () => (await import('./record/courses-block.tsx')).CoursesBlock,
    }),
    recordOverlays.add({ load: async () => (await import('./record/visit-course.tsx')).VisitCourse }),
    consultationNotes.add({ load: async () => (await import('./record/session-label.tsx')).SessionLabel }),
    historyKinds.add({
      categories: [],
      useAddition: usePatientCourses,
      addition: text('historyColumn.parts.courses', 'les traitements prescrits'),
      // Unlike most loaders here, this one delivers courseRows from a plain .ts module and not a
      // component. The courses themselves come from usePatientCourses, given as useAddition.
      load: async () => (await import('./record/course-rows.ts')).courseRows,
    }),
    daySessions.add({ load: async () => (await import('./record/day-sessions.tsx')).DaySessionList }),
    newInvoiceDialogs.add({ useOpen: useOpenInvoice }),
    patientFooters.add({ load: async () => (await import('./record/patient-footer.tsx')).PatientFooter }),
    queueVisits.add({ Component: QueueVisitSlot }),
    feedVisits.add({ Component: FeedVisitSlot }),
    demoSteps.add({ step: 'healthnet', label: text('demo.healthnet', 'Les séances de la diététicienne') }),
  ],
});

/** A dietitian's new invoice is a dialog of its own. */
function useOpenInvoice() {
  // Called before the doctor is checked, and both hooks run on each render, so their order stays
  // the same when the answer changes.
  const openModal = useHealthNetModal();
  // Returns an opener for dietitians and undefined for others, which leaves new invoices without a
  // dialog from this feature. Patient and day are optional and are passed on even when missing.
  return useIsHealthNetDoctor()
    ? (patientId?: number, day?: string) => openModal('invoice', { patientId, day })
    : undefined;
}
