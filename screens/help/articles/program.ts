/*
 * Holds the help content on settings, remote support and finding one's way around, as data that
 * `sections` appends after the other lists. Two settings articles depend on the computer's role
 * through `mode`: when `isClient` is true, `fitsMode` drops `workstations` (server) and keeps
 * `lost-server` (client), false does the reverse, and null keeps both. `defaultHelpArticle`
 * ignores `mode`, so the first subsection of a section should fit both roles, as `find` does. The
 * `everywhere` section has empty `scopes`, which makes `visibleHelpSections` show it for every
 * scope, while `defaultHelpArticle` can never choose it and `scopeOfHelpSection` returns undefined
 * for it.
 */
import { text } from '#shared/screen-text.ts';
import type { HelpSection } from '../model.ts';

/**
 * Brings the second spelling step from the patient search into an open record; the first spelling
 * step stays on the settings page and doesn't need it. The wait for the Ctrl + S element has to
 * come last here, because the step goes on to click the first text field of the record, type a
 * sentence and press F7. That sentence contains the misspelt `patiant` on purpose: the step then
 * waits for a list of options, and both of its arrows point into that list, so correcting the
 * spelling would leave F7 no wrong word to stop at. Being a readonly tuple, the list is spread
 * into the step's actions, not extended in place.
 */
const openRecord = [
  { type: 'thill' },
  { press: 'Enter' },
  { wait: 'main [aria-keyshortcuts="Control+S"]' },
] as const;

/** The articles on the program itself. */
export const programSections: readonly HelpSection[] = [
  {
    slug: 'settings',
    title: text('help.docs.settings', 'Réglages'),
    scopes: ['settings'],
    subsections: [
      {
        slug: 'find',
        title: text('help.docs.settings.find', 'Trouver un réglage'),
        words: text(
          'help.docs.settings.find.words',
          'imprimante, mot de passe, utilisateur, langue, sauvegarde, signature, logo, en-tête, tampon, IBAN, restaurer, mot de passe oublié, changer de mot de passe, imprimer, papier, ajouter une secrétaire, collaborateur, droits, sauvegarde des données, copie de sécurité, logo sur les documents, régler, configurer, collaboratrice, l’imprimante ne marche pas, réinitialiser, ajouter un médecin, nouveau médecin, clé USB',
        ),
        lead: text(
          'help.docs.settings.find.lead',
          'Un choix est enregistré tout de suite, sauf où la page a un bouton « Enregistrer ».',
        ),
        steps: [
          {
            page: '/misc',
            actions: [{ wait: 'main #misc-settings-patients' }],
            arrows: [
              {
                to: 'main #misc-settings-patients',
                label: text('help.docs.settings.find.1', 'Chaque tuile dit ce que sa page règle.'),
              },
              {
                to: '#left-menu-misc',
                label: text('help.docs.settings.find.2', 'Ce bouton ramène toujours ici.'),
              },
            ],
          },
        ],
      },
      {
        slug: 'spelling',
        title: text('help.docs.settings.spelling', 'Corriger l’orthographe'),
        words: text(
          'help.docs.settings.spelling.words',
          'faute, dictionnaire, correcteur, souligné, orthographique, correction, rouge',
        ),
        lead: text(
          'help.docs.settings.spelling.lead',
          'Vuzo connaît aussi les médicaments et les mots que vous lui apprenez.',
        ),
        steps: [
          {
            page: '/settings/interface',
            actions: [
              { click: '::-p-text({spellcheck.enabled})' },
              { wait: '::-p-text({spellcheck.language})' },
              { scroll: '::-p-text({spellcheck.enabled})' },
            ],
            arrows: [
              {
                to: '::-p-text({spellcheck.enabled})',
                label: text(
                  'help.docs.settings.spelling.1',
                  'Les mots inconnus sont alors soulignés dans vos textes.',
                ),
              },
              {
                to: '::-p-text({spellcheck.language})',
                label: text(
                  'help.docs.settings.spelling.2',
                  'Choisissez la langue dans laquelle vous écrivez.',
                ),
              },
            ],
          },
          {
            page: '/patients/patient-search',
            actions: [
              ...openRecord,
              { click: 'main [data-first-field] textarea' },
              { type: 'Le patiant va mieux ' },
              { press: 'F7' },
              { wait: '[role=listbox] [role=option]' },
            ],
            arrows: [
              {
                to: '[role=listbox] [role=option]',
                label: text(
                  'help.docs.settings.spelling.3',
                  'F7 mène au mot suivant, Entrée prend la correction.',
                ),
              },
              {
                to: '[role=listbox] [role=option]:last-child',
                label: text(
                  'help.docs.settings.spelling.4',
                  'Un nom propre rejoint ainsi votre dictionnaire.',
                ),
              },
            ],
          },
        ],
      },
      {
        slug: 'workstations',
        title: text('help.docs.settings.workstations', 'Connecter un autre poste'),
        words: text(
          'help.docs.settings.workstations.words',
          'ordinateur, réseau, serveur, installer, secrétariat, deuxième ordinateur, relier, poste de travail, portable',
        ),
        lead: text(
          'help.docs.settings.workstations.lead',
          'Les données restent sur cet ordinateur. Les autres postes y travaillent par le réseau du cabinet.',
        ),
        mode: 'server',
        steps: [
          {
            page: '/misc',
            actions: [{ wait: 'main #misc-settings-system' }, { scroll: 'main #misc-settings-system' }],
            arrows: [
              {
                to: 'main #misc-settings-system',
                label: text(
                  'help.docs.settings.workstations.1',
                  'Ouvrez cette page, et suivez-la sur l’autre poste.',
                ),
              },
            ],
          },
        ],
      },
      {
        slug: 'leave',
        title: text('help.docs.settings.leave', 'Quitter le cabinet avec vos dossiers'),
        words: text(
          'help.docs.settings.leave.words',
          'partir, départ, déménager, nouveau cabinet, s’installer, emporter, exporter, importer, confrère, successeur',
        ),
        lead: text(
          'help.docs.settings.leave.lead',
          'Faites un export avant de partir. Une sauvegarde ne suffit pas : ce que vos confrères ont noté sur vos patients communs, allergies comprises, n’y est pas. L’export non plus n’emporte pas ce que les données fixes montrent sous le nom d’un confrère : recopiez-le d’abord dans vos propres textes.',
        ),
        steps: [
          {
            page: '/misc/data-exchange',
            actions: [{ wait: 'main button::-p-text({dataExchange.exportButton})' }],
            arrows: [
              {
                to: 'main button::-p-text({dataExchange.exportButton})',
                label: text(
                  'help.docs.settings.leave.1',
                  'Ce fichier emporte aussi les allergies notées par vos confrères, sauf celles qui s’affichent sous leur nom.',
                ),
              },
              {
                to: 'main [role=radiogroup] ::-p-text({dataExchange.import})',
                label: text('help.docs.settings.leave.2', 'Dans votre nouveau cabinet, importez-le ici.'),
              },
            ],
          },
        ],
      },
      {
        slug: 'lost-server',
        title: text('help.docs.settings.lost-server', 'Quand le serveur ne répond plus'),
        words: text(
          'help.docs.settings.lost-server.words',
          'panne, connexion, réseau, internet, bloqué, pas de réponse, médecin parti, retraite',
        ),
        lead: text(
          'help.docs.settings.lost-server.lead',
          'Ce poste travaille avec les données d’un autre ordinateur du cabinet. Vérifiez qu’il est allumé, et que le réseau fonctionne. Ce que vous avez tapé reste ici. Si seul un médecin qui a quitté le cabinet ne répond plus, retirez-le de ce poste : sous « Changer de compte », la croix qui apparaît à droite de son nom.',
        ),
        mode: 'client',
        steps: [
          {
            page: '/misc',
            actions: [{ wait: 'main #misc-settings-patients' }],
            arrows: [
              {
                to: 'header button',
                label: text(
                  'help.docs.settings.lost-server.1',
                  'Dès que le serveur répond, tout reprend ici sans rien faire.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'remote-support',
    title: text('help.docs.remote-support', 'Assistance à distance'),
    scopes: ['remote-support'],
    subsections: [
      {
        slug: 'allow',
        title: text('help.docs.remote-support.allow', 'Montrer votre écran'),
        words: text('help.docs.remote-support.allow.words', 'partager, dépannage, distance, technicien'),
        lead: text(
          'help.docs.remote-support.allow.lead',
          'Au téléphone, l’assistance voit votre écran et peut prendre la souris. Vous l’arrêtez quand vous voulez.',
        ),
        steps: [
          {
            page: '/remote-support',
            actions: [{ wait: '::-p-text({remoteDesktop.consentAsk})' }],
            arrows: [
              {
                to: 'button ::-p-text({remoteDesktop.enable})',
                label: text('help.docs.remote-support.allow.1', 'Activez-la pour l’appel.'),
              },
              {
                to: 'button ::-p-text({remoteDesktop.copy})',
                label: text(
                  'help.docs.remote-support.allow.2',
                  'Dictez ce code : l’assistance trouve ainsi votre poste.',
                ),
              },
              {
                to: '::-p-text({remoteDesktop.consentAsk})',
                label: text(
                  'help.docs.remote-support.allow.3',
                  'Rien n’est montré avant que vous ayez accepté.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'everywhere',
    title: text('help.docs.everywhere', 'Sur toutes les pages'),
    scopes: [],
    subsections: [
      {
        slug: 'start',
        title: text('help.docs.everywhere.start', 'S’y retrouver'),
        words: text(
          'help.docs.everywhere.start.words',
          'raccourci, clavier, touche, souris, menu, retour, changer de compte, se déconnecter, quitter, changer d’utilisateur, se servir du clavier',
        ),
        lead: text(
          'help.docs.everywhere.start.lead',
          'Avant de laisser votre place à quelqu’un d’autre, choisissez « Se déconnecter » sous votre nom, en haut : « Changer de compte » garde votre mot de passe.',
        ),
        steps: [
          {
            page: '/patients/patient-search',
            actions: [{ wait: 'main input[data-autofocus]' }],
            arrows: [
              {
                to: 'nav[aria-label] a',
                label: text(
                  'help.docs.everywhere.start.1',
                  'À gauche, une entrée par domaine. Les chiffres rouges disent ce qui attend.',
                ),
              },
              {
                to: 'header button',
                label: text(
                  'help.docs.everywhere.start.2',
                  'Ctrl + K trouve un patient depuis n’importe où.',
                ),
              },
              {
                to: 'header [data-help-button]',
                label: text(
                  'help.docs.everywhere.start.3',
                  'L’aide s’ouvre toujours à la page où vous êtes.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
];
