import { text } from '#shared/screen-text.ts';
import type { HelpSection } from '../model.ts';

/** The articles on what the practice shares. */
export const practiceSections: readonly HelpSection[] = [
  {
    slug: 'calendar',
    title: text('help.docs.calendar', 'Agenda'),
    scopes: ['calendar'],
    subsections: [
      {
        slug: 'book',
        title: text('help.docs.calendar.book', 'Donner un rendez-vous'),
        words: text(
          'help.docs.calendar.book.words',
          'annuler, déplacer, reporter, rendez-vous, congé, vacances, absence, horaire, salle d’attente, urgence, rendez-vous manqué, absent, créneau, changer l’heure, rdv, vacances du docteur, médecin absent, fixer, prendre rendez-vous, bloquer une matinée, fermer, pas venu, imprimer la liste du jour, ajouter un rendez-vous',
        ),
        steps: [
          {
            page: '/calendar',
            actions: [{ wait: 'main [data-new-appointment]' }],
            arrows: [
              {
                to: 'main [data-new-appointment]',
                label: text('help.docs.calendar.book.1', 'La touche N ouvre un nouveau rendez-vous.'),
              },
              {
                to: 'main [role=radiogroup]',
                label: text(
                  'help.docs.calendar.book.2',
                  'Choisissez le jour, la semaine, le mois ou la file du jour.',
                ),
              },
              {
                to: 'main [aria-keyshortcuts="/"]',
                label: text('help.docs.calendar.book.3', 'Retrouvez tous les rendez-vous d’un patient.'),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'tasks',
    title: text('help.docs.tasks', 'Tâches'),
    scopes: ['tasks'],
    subsections: [
      {
        slug: 'board',
        title: text('help.docs.tasks.board', 'Se répartir le travail'),
        words: text(
          'help.docs.tasks.board.words',
          'à faire, rappeler, collègue, secrétaire, déléguer, pense-bête',
        ),
        lead: text(
          'help.docs.tasks.board.lead',
          'Chaque carte est une chose à faire, pour un patient ou pour le cabinet.',
        ),
        steps: [
          {
            page: '/tasks',
            actions: [{ wait: 'main [data-task]' }],
            arrows: [
              {
                to: 'main [data-task]',
                label: text(
                  'help.docs.tasks.board.1',
                  'Ouvrez une carte pour la traiter, ou glissez-la vers une autre colonne.',
                ),
              },
              {
                to: 'main [role=tab]:nth-child(3)',
                label: text('help.docs.tasks.board.2', 'Ici se trouve ce que d’autres vous ont confié.'),
              },
              {
                to: 'main button::-p-text({tasks.board.newTask})',
                label: text('help.docs.tasks.board.3', 'Notez une nouvelle tâche, et pour qui elle est.'),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'correspondence',
    title: text('help.docs.correspondence', 'Correspondance'),
    scopes: ['correspondence'],
    subsections: [
      {
        slug: 'mail',
        title: text('help.docs.correspondence.mail', 'Lire et écrire des e-mails'),
        words: text(
          'help.docs.correspondence.mail.words',
          'courriel, message, envoyer, pièce jointe, adresse, email, mail, transférer, répondre, écrire au patient, boîte, envoyer une facture, document, envoyer une ordonnance',
        ),
        lead: text('help.docs.correspondence.mail.lead', 'Un e-mail d’un patient porte le nom de sa fiche.'),
        steps: [
          {
            page: '/mail',
            actions: [{ wait: 'main input[type=search]' }],
            arrows: [
              {
                to: 'main input[type=search]',
                label: text('help.docs.correspondence.mail.1', 'Cherchez une personne ou un mot.'),
              },
              {
                to: 'main button::-p-text({mail.newMessage})',
                label: text('help.docs.correspondence.mail.2', 'Écrivez à un patient ou à un confrère.'),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'assistance',
    title: text('help.docs.assistance', 'Assistance'),
    scopes: ['assistance'],
    subsections: [
      {
        slug: 'ask',
        title: text('help.docs.assistance.ask', 'Demander de l’aide'),
        words: text(
          'help.docs.assistance.ask.words',
          'problème, erreur, question, panne, contact, appeler, téléphoner, aide, support, bug, ne marche pas',
        ),
        lead: text(
          'help.docs.assistance.ask.lead',
          'La messagerie des médecins relie aussi le cabinet à l’assistance.',
        ),
        steps: [
          {
            page: '/misc/assistance',
            actions: [{ wait: 'main h1' }],
            arrows: [
              {
                to: 'nav a[href="/misc/assistance"]',
                label: text(
                  'help.docs.assistance.ask.1',
                  'Une réponse s’affiche ici, avec un chiffre rouge.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
  {
    slug: 'alerts',
    title: text('help.docs.alerts', 'Alertes'),
    scopes: ['alerts'],
    subsections: [
      {
        slug: 'settle',
        title: text('help.docs.alerts.settle', 'Régler une alerte'),
        words: text('help.docs.alerts.settle.words', 'notification, avertissement, message, cloche'),
        steps: [
          {
            page: '/alerts',
            actions: [{ wait: 'main section' }],
            arrows: [
              {
                to: '#navbar-alerts',
                label: text(
                  'help.docs.alerts.settle.1',
                  'Cette entrée n’est là que s’il y a quelque chose à faire.',
                ),
              },
              {
                to: 'main section',
                label: text(
                  'help.docs.alerts.settle.2',
                  'Chaque alerte dit ce qui manque, et mène à la bonne page.',
                ),
              },
            ],
          },
        ],
      },
    ],
  },
];
