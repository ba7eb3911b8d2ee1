/*
 * Holds the help content for finding and adding patients, working in a record and sorting received
 * documents, as plain data with no logic. Each section names the page scopes it serves, and its
 * subsections carry search words, an optional lead and steps made of a page, actions and arrows.
 * The list is spread first into `sections`, and documents.ts then looks entries up by slug and
 * filters them by scope. Order matters: `defaultHelpArticle` takes the first subsection of the
 * first section matching a scope, so scope `patient` starts at `patient/consultation`, step 0.
 * Links inside the texts, such as `patient-search/add-new`, pair a section slug with a subsection
 * slug, so renaming a slug means updating them too.
 */
import { text } from '#shared/screen-text.ts';
import type { HelpSection } from '../model.ts';

/**
 * Leads from the patient search to an open record, for the consultation, history and prescription
 * steps, which all start on `/patients/patient-search`. The order counts: the typed name gives
 * Enter a result to open, and the wait names the Ctrl + S element that the consultation article
 * points to as its save control. Arrows such as `main [data-history-search]` belong to the record,
 * so they have nothing to point at before it is open. `as const` makes this a readonly tuple with
 * literal values, and each step spreads it into an array of its own, so further actions can be
 * appended without touching the shared list.
 */
const openRecord = [
  { type: 'thill' },
  { press: 'Enter' },
  { wait: 'main [aria-keyshortcuts="Control+S"]' },
] as const;

/** The articles on patients, their records and documents. */
export const patientsSections: readonly HelpSection[] = [
  {
    slug: 'patient-search',
    title: text('help.docs.patient-search', 'Patients'),
    scopes: ['patient-search'],
    subsections: [
      {
        slug: 'find',
        title: text('help.docs.patient-search.find', 'Trouver un patient'),
        words: text(
          'help.docs.patient-search.find.words',
          'nom, numéro, téléphone, ouvrir, fiche, dossier, recherche, client, changer, modifier, déménagement, nouvelle adresse, matricule, ancien patient, chercher, supprimer un patient, décédé, imprimer une étiquette, patiente',
        ),
        lead: text(
          'help.docs.patient-search.find.lead',
          'S’il n’est pas encore connu, [ajoutez-le](patient-search/add-new).',
        ),
        steps: [
          {
            page: '/patients/patient-search',
            actions: [{ type: 'thill' }, { wait: 'main [role=option]' }],
            arrows: [
              {
                to: 'main input[data-autofocus]',
                label: text(
                  'help.docs.patient-search.find.1',
                  'Tapez le début du nom, du matricule ou du téléphone.',
                ),
              },
              {
                to: 'main [role=option]',
                label: text(
                  'help.docs.patient-search.find.2',
                  'Entrée ouvre cette fiche. Les flèches mènent aux suivantes.',
                ),
              },
              {
                to: 'header button',
                label: text(
                  'help.docs.patient-search.find.3',
                  'Ctrl + K cherche aussi depuis toute autre page.',
                ),
              },
            ],
          },
        ],
      },
      {
        slug: 'add-new',
        title: text('help.docs.patient-search.add-new', 'Ajouter un patient'),
        words: text(
          'help.docs.patient-search.add-new.words',
          'créer, inscrire, nouveau, enfant, famille, adresse, doublon, inscription, nouvelle fiche, bébé, fusionner deux fiches, créer un patient',
        ),
        lead: text(
          'help.docs.patient-search.add-new.lead',
          'La recherche vérifie d’abord que sa fiche n’existe pas encore.',
        ),
        steps: [
          {
            page: '/patients/patient-search',
            actions: [{ type: 'Exemple Marie' }, { wait: 'main [role=option][value=new]' }],
            arrows: [
              {
                to: 'main input[data-autofocus]',
                label: text('help.docs.patient-search.add-new.1', 'Cherchez le nom et le prénom.'),
              },
              {
                to: 'main [role=option][value=new]',
                label: text(
                  'help.docs.patient-search.add-new.2',
                  'Personne ne porte ce nom : Entrée crée la fiche.',
                ),
              },
            ],
          },
          {
            page: '/patients/patient-search',
            actions: [
              { type: 'Exemple Marie' },
              { wait: 'main [role=option][value=new]' },
              { press: 'Enter' },
              { wait: '[role=dialog] form' },
            ],
            arrows: [
              {
                to: '[role=dialog] input[inputmode=numeric]',
                label: text(
                  'help.docs.patient-search.add-new.3',
                  'Le matricule donne aussi la date de naissance.',
                ),
              },
              {
                to: '[role=dialog] select',
                label: text(
                  'help.docs.patient-search.add-new.4',
                  'Les champs avec une étoile sont nécessaires.',
                ),
              },
              {
                to: '[role=dialog] [type=submit]',
                label: text('help.docs.patient-search.add-new.5', 'Entrée enregistre, et ouvre le dossier.'),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'patient',
    title: text('help.docs.patient', 'Dossier du patient'),
    scopes: ['patient'],
    subsections: [
      {
        slug: 'consultation',
        title: text('help.docs.patient.consultation', 'Noter une consultation'),
        words: text(
          'help.docs.patient.consultation.words',
          'diagnostic, examen, tension, poids, allergie, sauvegarder, enregistrer, texte, modèle de texte, note, taille, dicter, antécédent',
        ),
        lead: text(
          'help.docs.patient.consultation.lead',
          'Ce que vous tapez est gardé, même si vous ouvrez un autre patient.',
        ),
        steps: [
          {
            page: '/patients/patient-search',
            actions: [...openRecord],
            arrows: [
              {
                to: 'main [data-first-field] textarea',
                label: text(
                  'help.docs.patient.consultation.1',
                  'Écrivez ici. Ctrl + Espace propose vos modèles.',
                ),
              },
              {
                to: 'main [aria-keyshortcuts="Control+S"]',
                label: text('help.docs.patient.consultation.2', 'Ctrl + S enregistre la consultation.'),
              },
              {
                to: 'main [aria-keyshortcuts=F2]',
                label: text(
                  'help.docs.patient.consultation.3',
                  'F2 passe à la [facture](invoice/new-invoice).',
                ),
              },
            ],
          },
        ],
      },
      {
        slug: 'history',
        title: text('help.docs.patient.history', 'Retrouver une visite passée'),
        words: text(
          'help.docs.patient.history.words',
          'ancien, historique, antécédents, date, anciennes consultations, précédente, dernière visite, passé',
        ),
        steps: [
          {
            page: '/patients/patient-search',
            actions: [...openRecord],
            arrows: [
              {
                to: 'main select',
                label: text('help.docs.patient.history.1', 'Choisissez ce que l’historique montre.'),
              },
              {
                to: 'main [data-history-search]',
                label: text('help.docs.patient.history.2', 'Cherchez un mot dans tout le dossier.'),
              },
            ],
          },
        ],
      },
      {
        slug: 'prescribe',
        title: text('help.docs.patient.prescribe', 'Écrire une ordonnance'),
        words: text(
          'help.docs.patient.prescribe.words',
          'médicament, traitement, imprimer, analyse, prise de sang, laboratoire, certificat, maladie, arrêt de travail, pharmacie, vaccin, incapacité de travail, certificat médical, malade, renouveler, renouvellement, lettre de transfert, spécialiste, radio, kiné, posologie, vaccination, congé de maladie, ajouter un médicament, faire une ordonnance',
        ),
        steps: [
          {
            page: '/patients/patient-search',
            actions: [...openRecord],
            arrows: [
              {
                to: 'main [data-composer-focus]',
                label: text(
                  'help.docs.patient.prescribe.1',
                  'Tapez le nom d’un médicament, puis la posologie.',
                ),
              },
              {
                to: 'main [aria-keyshortcuts="Control+P"]',
                label: text(
                  'help.docs.patient.prescribe.2',
                  'Ctrl + P montre l’ordonnance, et Entrée l’imprime.',
                ),
              },
              {
                to: 'main [aria-keyshortcuts=F3]',
                label: text(
                  'help.docs.patient.prescribe.3',
                  'F3 ouvre les certificats, les lettres et les autres demandes.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'incoming',
    title: text('help.docs.incoming', 'Documents reçus'),
    scopes: ['incoming'],
    subsections: [
      {
        slug: 'sort',
        title: text('help.docs.incoming.sort', 'Classer un document reçu'),
        words: text(
          'help.docs.incoming.sort.words',
          'lettre, courrier, scanner, fichier, pdf, résultat, laboratoire, radio, résultats d’analyse, bilan sanguin, rapport, compte rendu, hôpital, numériser, labo, prise de sang, spécialiste',
        ),
        lead: text(
          'help.docs.incoming.sort.lead',
          'Si « Documents reçus » manque dans votre menu, vous les trouvez parmi les [tâches](tasks/board).',
        ),
        steps: [
          {
            page: '/notifications',
            actions: [{ wait: 'main [role=grid] tbody tr' }],
            arrows: [
              {
                to: 'main [role=grid] tbody tr:nth-child(2)',
                label: text('help.docs.incoming.sort.1', 'Un clic montre le document.'),
              },
              {
                to: 'main [role=grid] [aria-label="{notificationsPage.editPatient}"]',
                label: text('help.docs.incoming.sort.2', 'Choisissez le patient, s’il n’a pas été reconnu.'),
              },
              {
                to: 'main [role=grid] [aria-label="{notificationsPage.markRead}"]',
                label: text('help.docs.incoming.sort.3', 'Marqué comme lu, il quitte la liste.'),
              },
            ],
          },
        ],
      },
    ],
  },
];
