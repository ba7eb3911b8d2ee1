/*
 * Supplies the sample content from which seedDemo builds a board. One list says what happens to
 * documents that have already arrived, the other describes tasks to create and what follows on
 * them. Both have one entry per doctor, matched by position to the doctors seedDemo goes through.
 * They are functions, so their times are worked out from the moment of the call and the board
 * looks recent whenever it is seeded.
 */
import type { demoPlaces } from '#shared/tasks/default-settings.ts';
import type { NewTaskInput } from '../changes/create.ts';

/* Sample data: nobody has asked for any of this. */

type Role = 'doctor' | 'secretary';

/**
 * What one person does at one moment. A step may carry several changes, and playSteps applies them
 * in its own order: column, assignee, label, due date, title, done, and last the comment. A field
 * that is left out changes nothing.
 */
export interface DemoStep {
  /**
   * A role, not a person: seedDemo maps it to somebody known in that doctor's database, and the
   * change is made in that person's name.
   */
  by: Role;
  /**
   * Used for the time of the comment and for done_at. The other changes of a step don't receive
   * it.
   */
  at: Date;
  to?: Role;
  place?: keyof typeof demoPlaces;
  /**
   * Added to the labels the task has; a step removes none.
   */
  label?: string;
  dueAt?: string;
  title?: string;
  comment?: string;
  /**
   * Can only be true, so a step can finish a task but not reopen it. The task is finished the
   * usual way first, then done_at is set back to the step's time.
   */
  isDone?: true;
}

/**
 * The picked fields keep the names and types of NewTaskInput because addTask spreads them into the
 * new task unchanged.
 */
export interface DemoTask
  extends Pick<NewTaskInput, 'title' | 'description' | 'dueAt' | 'showAt' | 'repeat'> {
  by: Role;
  /**
   * Written over created_at once the task has been created, within the same change.
   */
  createdAt: Date;
  to: Role;
  place: keyof typeof demoPlaces;
  /** Started from the record of a patient. */
  isFromRecord?: true;
  /**
   * Without it the task gets no patient, though seedDemo has drawn one for it all the same.
   */
  hasPatient?: true;
  label?: string;
  /**
   * Played in array order after the task exists, so they should be listed from oldest to newest.
   */
  steps?: DemoStep[];
}

const MINUTE = 60_000;
/**
 * Takes fractions too: ago(2.5) is 150 minutes back.
 */
const ago = (hours: number) => new Date(Date.now() - hours * 60 * MINUTE);
/** The evening of a day, or its last minute if the evening is near. */
function due(days: number): string {
  const now = new Date();
  // Local time, 18:00. A day beyond the month's end rolls over: due(7) on 30 January is 6
  // February, and due(-1) is yesterday.
  const evening = new Date(now.getFullYear(), now.getMonth(), now.getDate() + days, 18);
  // At 16:30 there are 90 minutes left and 18:00 stands. At 17:30 only 30 are left, and at 20:00
  // the difference is negative, so both become 23:59. Without this, a task due today could be
  // overdue as soon as it is seeded.
  if (days === 0 && evening.getTime() - now.getTime() < 60 * MINUTE) evening.setHours(23, 59);
  return evening.toISOString();
}
/**
 * A local hour, counted in calendar days rather than in blocks of 24 hours, so a clock change
 * doesn't shift it.
 */
const onDay = (days: number, hour: number) => {
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + days, hour).toISOString();
};
/**
 * In December the month index becomes 12, which Date turns into January of the next year. The
 * first exists in every month, so nothing spills over as it would from the 31st.
 */
const nextMonth = (hour: number) => {
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth() + 1, 1, hour).toISOString();
};

/** What became of the documents that have arrived, by the laboratory's reference or the scan's title. */
export const documentSteps = (): Record<string, DemoStep[]>[] => [
  {
    'DEMO-1-02': [
      {
        by: 'doctor',
        at: ago(5),
        to: 'secretary',
        place: 'results',
        label: 'l_call',
        dueAt: due(1),
        comment: 'Tout est normal. Pouvez-vous appeler pour rassurer ?',
      },
    ],
    'DEMO-1-03': [
      {
        by: 'doctor',
        at: ago(2.5),
        to: 'secretary',
        comment: 'Nom inconnu ici. Un nouveau patient ?',
      },
    ],
    'DEMO-1-04': [{ by: 'doctor', at: ago(53), isDone: true }],
    'Courrier du jour': [
      { by: 'doctor', at: ago(0.5), to: 'secretary', comment: 'Trois pages, à répartir dans les dossiers.' },
    ],
  },
  {
    'DEMO-2-02': [
      { by: 'doctor', at: ago(20), title: 'Échographie : contrôle dans un an', place: 'results' },
    ],
    'DEMO-2-03': [{ by: 'doctor', at: ago(29), isDone: true }],
    'Lettre de cardiologie': [
      { by: 'secretary', at: ago(2.6), comment: 'Question au téléphone : faut-il revenir ?' },
    ],
  },
];

/**
 * The order matters: seedDemo takes one patient from the end of its list for each task, so a task
 * inserted here shifts the patients of those after it. If the patients run out, the remaining
 * tasks get none. A task with a repeat needs showAt as well, since finishing it counts the next
 * occurrence from there and otherwise inserts nothing.
 */
export const demoTasks = (): DemoTask[][] => [
  [
    {
      title: 'Rappeler pour fixer un rendez-vous',
      by: 'doctor',
      createdAt: ago(28),
      isFromRecord: true,
      hasPatient: true,
      place: 'inWork',
      to: 'secretary',
      label: 'l_call',
      dueAt: due(-1),
      steps: [{ by: 'secretary', at: ago(2), comment: 'Pas de réponse ce matin, je réessaie à midi.' }],
    },
    {
      title: 'Renouveler l’ordonnance',
      description: 'Il ne reste des comprimés que pour trois jours.',
      by: 'secretary',
      createdAt: ago(3),
      hasPatient: true,
      place: 'toDo',
      to: 'doctor',
      label: 'l_rx',
      dueAt: due(0),
      steps: [{ by: 'secretary', at: ago(2.5), comment: 'À chercher après 17 h.' }],
    },
    {
      title: 'Questionnaire médical de l’assurance',
      by: 'secretary',
      createdAt: ago(1.5),
      hasPatient: true,
      place: 'toDo',
      to: 'doctor',
      dueAt: due(7),
    },
    {
      title: 'Lettre au cardiologue',
      by: 'doctor',
      createdAt: ago(25),
      isFromRecord: true,
      hasPatient: true,
      place: 'inWork',
      to: 'doctor',
      label: 'l_mail',
      dueAt: due(2),
    },
    {
      title: 'Part du patient à encaisser',
      by: 'doctor',
      createdAt: ago(0.8),
      hasPatient: true,
      place: 'toDo',
      to: 'secretary',
      label: 'l_call',
      dueAt: due(1),
    },
    {
      title: 'L’imprimante de l’accueil avale deux feuilles : appeler le dépanneur',
      by: 'secretary',
      createdAt: ago(0.4),
      place: 'toDo',
      to: 'secretary',
      label: 'l_urgent',
      dueAt: due(0),
    },
    {
      title: 'Commander le matériel de bureau',
      by: 'doctor',
      createdAt: ago(144),
      place: 'toDo',
      to: 'secretary',
      showAt: nextMonth(9),
      repeat: { n: 1, unit: 'month' },
    },
    {
      title: 'Envoyer le certificat à l’employeur',
      by: 'doctor',
      createdAt: ago(54),
      isFromRecord: true,
      hasPatient: true,
      place: 'toDo',
      to: 'secretary',
      label: 'l_mail',
      steps: [{ by: 'secretary', at: ago(26), comment: 'Parti au courrier de 16 h.', isDone: true }],
    },
    {
      title: 'Commander les vaccins contre la grippe',
      by: 'secretary',
      createdAt: ago(192),
      place: 'toDo',
      to: 'doctor',
      steps: [{ by: 'doctor', at: ago(99), isDone: true }],
    },
  ],
  [
    {
      title: 'Rappeler la pharmacie',
      by: 'secretary',
      createdAt: ago(2),
      hasPatient: true,
      place: 'toDo',
      to: 'doctor',
      label: 'l_call',
      dueAt: due(0),
      steps: [{ by: 'secretary', at: ago(1.8), comment: 'Ils demandent si un générique convient.' }],
    },
    {
      title: 'Le formulaire de l’école pour le sport manque encore',
      by: 'doctor',
      createdAt: ago(51),
      isFromRecord: true,
      hasPatient: true,
      place: 'inWork',
      to: 'secretary',
      dueAt: due(3),
      steps: [{ by: 'secretary', at: ago(24), comment: 'La mère l’apporte demain.' }],
    },
    {
      title: 'Remplir le formulaire de la mutuelle',
      by: 'secretary',
      createdAt: ago(26),
      hasPatient: true,
      place: 'toDo',
      to: 'doctor',
      label: 'l_cmcm',
      dueAt: due(7),
    },
    {
      title: 'Dossier pour l’expertise',
      by: 'doctor',
      createdAt: ago(73),
      isFromRecord: true,
      hasPatient: true,
      place: 'inWork',
      to: 'doctor',
      dueAt: due(5),
      steps: [{ by: 'doctor', at: ago(27), comment: 'Il manque la radiographie de mars.' }],
    },
    {
      title: 'Rapport au médecin traitant',
      by: 'doctor',
      createdAt: ago(4),
      isFromRecord: true,
      hasPatient: true,
      place: 'toDo',
      to: 'secretary',
      label: 'l_mail',
      dueAt: due(1),
    },
    {
      title: 'Fixer le rendez-vous de contrôle',
      by: 'doctor',
      createdAt: ago(24),
      isFromRecord: true,
      hasPatient: true,
      place: 'toDo',
      to: 'secretary',
      label: 'l_call',
      showAt: onDay(2, 9),
    },
    {
      title: 'Renvoyer le certificat signé par la poste',
      by: 'secretary',
      createdAt: ago(74),
      hasPatient: true,
      place: 'toDo',
      to: 'secretary',
      label: 'l_mail',
      steps: [{ by: 'secretary', at: ago(49), isDone: true }],
    },
  ],
];
