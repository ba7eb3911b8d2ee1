/*
 * Turns what an AI run leaves behind (an error code, the names of its tools, a note of what was
 * read) into text for the screen. The functions keep no state and take the translation function
 * from their caller; only the texts for provider errors depend on the language i18next has at the
 * moment of the call. An error or tool name that has no text here is handed back as it came, so a
 * new one shows up raw instead of disappearing.
 */
import i18next, { type TFunction } from 'i18next';
import { providerProblem } from '#shared/ai/problems.ts';
import type { Language } from '#shared/languages.ts';
import { type AiToolStep, TASK_AI_RUN_STOPPED } from '#shared/tasks/ai-run.ts';
import { formatNumber } from '../../data/numbers.ts';

/** Why a run ended before its task was done. */
export function aiRunErrorText(error: string | null, t: TFunction): string {
  if (!error) return '';
  // Holds functions, so that only the text asked for is translated. These codes are looked up
  // first, then the provider's problems, and what neither knows is shown as it is.
  const known: Record<string, () => string> = {
    [TASK_AI_RUN_STOPPED]: () => t('tasks.board.aiRunStopped', 'arrêtée par quelqu’un'),
    steps: () => t('tasks.board.aiRunError_steps', 'trop d’étapes pour une tâche'),
    minutes: () => t('tasks.board.aiRunError_minutes', 'trop de temps pour une tâche'),
    answer: () => t('tasks.board.aiRunError_answer', 'arrêtée sans terminer'),
  };
  // A plain lookup would also find what objects inherit: an error named "toString" would call that
  // method instead of falling through to the provider's texts.
  if (Object.hasOwn(known, error)) return known[error]!();
  return providerProblem(error, i18next.language as Language) ?? error;
}

/**
 * The names are functions of t because this table is built once, when the module loads. Plain
 * strings would stay in the language of that moment.
 */
const toolNames: Record<string, (t: TFunction) => string> = {
  list_ai_tasks: (t) => t('tasks.ai.tools.list', 'Liste des tâches'),
  claim_task: (t) => t('tasks.ai.tools.claim', 'Prise de la tâche'),
  get_task: (t) => t('tasks.ai.tools.get', 'Lecture de la tâche'),
  find_patient: (t) => t('tasks.ai.tools.patient', 'Recherche d’un patient'),
  list_people: (t) => t('tasks.ai.tools.people', 'Liste des personnes'),
  list_labels: (t) => t('tasks.ai.tools.labels', 'Liste des étiquettes'),
  list_boards: (t) => t('tasks.ai.tools.boards', 'Liste des tableaux'),
  add_comment: (t) => t('tasks.ai.tools.comment', 'Commentaire'),
  set_labels: (t) => t('tasks.ai.tools.setLabels', 'Étiquettes changées'),
  assign_task: (t) => t('tasks.ai.tools.assign', 'Tâche transmise'),
  move_task: (t) => t('tasks.ai.tools.move', 'Tâche déplacée'),
  complete_task: (t) => t('tasks.ai.tools.complete', 'Tâche terminée'),
  create_task: (t) => t('tasks.ai.tools.create', 'Nouvelle tâche'),
  get_patient_record: (t) => t('tasks.ai.tools.record', 'Lecture du dossier'),
  get_current_patient_data: (t) => t('tasks.ai.tools.open', 'Lecture du dossier ouvert'),
  get_file_content: (t) => t('tasks.ai.tools.file', 'Lecture d’un document'),
};

export const toolName = (name: string, t: TFunction): string =>
  Object.hasOwn(toolNames, name) ? toolNames[name]!(t) : name;

/** What left the practice with a tool's answer. */
export function aiReadSummaryText(read: NonNullable<AiToolStep['read']>, t: TFunction): string {
  // Without a number of items the sentence says 0 instead of leaving a gap.
  const { what, since, items = 0, name, pages } = read;
  const chars = formatNumber(read.chars);
  // A missing since and the value "all" both give the sentence for the whole record. Any other
  // value is put into the text unchanged.
  if (what === 'record')
    return since && since !== 'all'
      ? t(
          'tasks.board.aiReadRecordSince',
          'Dossier lu depuis le {{since}} : {{items}} entrées, {{chars}} caractères',
          {
            since,
            items,
            chars,
          },
        )
      : t('tasks.board.aiReadRecordAll', 'Dossier lu en entier : {{items}} entrées, {{chars}} caractères', {
          items,
          chars,
        });
  // An empty name becomes a dash, and empty pages choose the sentence without pages.
  if (what === 'file')
    return pages
      ? t('tasks.board.aiReadFile', 'Document lu : {{name}}, pages : {{pages}}, {{chars}} caractères', {
          name: name || '—',
          pages,
          chars,
        })
      : t('tasks.board.aiReadFileNoPages', 'Document lu : {{name}}, {{chars}} caractères', {
          name: name || '—',
          chars,
        });
  // Whatever is neither a record nor a file is told as a task with its document.
  return pages
    ? t(
        'tasks.board.aiReadTaskPages',
        'Tâche lue avec son document, pages : {{pages}}, {{chars}} caractères',
        {
          pages,
          chars,
        },
      )
    : t('tasks.board.aiReadTask', 'Tâche lue avec son document : {{chars}} caractères', { chars });
}
