import { asArray, asObject, parseJson } from '#shared/json.ts';
import type { Mind, Said } from './mind.ts';

/** Works at the tasks of the practice's board, as a model would: files scanned letters, and answers other tasks. */
export const taskMind: Mind = ({ messages, tools }) => {
  if (!tools.some(({ name }) => name === 'complete_task')) return undefined;
  const claimed = jsonIn(messages[0]?.text ?? '');
  const answers = messages.filter(({ role }) => role === 'tool').map(({ text }) => jsonIn(text));
  const pages = asArray(asObject(claimed.document).pages).map(asObject);
  if (pages.length && !claimed.patient) return fileLetters(claimed, pages, answers);
  const id = claimed.task_id;
  return answers.length
    ? call('assign_task', { task_id: id, assignee: 'back' })
    : call('add_comment', { task_id: id, text: `Lu : « ${claimed.title} ». (Réponse de la démonstration.)` });
};

type Json = Record<string, unknown>;

/** Takes each page for a letter: looks for its patient, then files it. */
function fileLetters({ task_id, doctor }: Json, pages: Json[], answers: Json[]): Said {
  const page = pages[Math.floor(answers.length / 2)];
  if (!page) return call('complete_task', { task_id });
  const lines = String(page.text ?? '').split('\n');
  const written = lines.join(' ');
  const person = /(?:Concerne|Membre) : ([^(]+) \(/.exec(written)?.[1];
  if (answers.length % 2 === 0)
    return call('find_patient', { query: /\b\d{13}\b/.exec(written)?.[0] ?? person ?? 'inconnu' });
  const [patient, ...others] = asArray(answers.at(-1)!.patients).map(asObject);
  const isSure =
    patient &&
    !others.some(({ doctor: at }) => asObject(at).doctor_id === asObject(patient.doctor).doctor_id);
  return call('create_task', {
    ...{ from_task_id: task_id, pages: [page.page], title: lines[0]?.trim().slice(0, 80) || 'Document' },
    ...(isSure ? { patient_id: patient.patient_id } : { doctor_id: asObject(doctor).doctor_id }),
  });
}

const call = (name: string, args: Json): Said => ({ calls: [{ name, args }] });

/** The first message has a sentence before its JSON. */
const jsonIn = (text: string) => asObject(parseJson(text.slice(text.indexOf('{'))));
