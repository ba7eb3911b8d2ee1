import { asArray, asObject, parseJson } from '#shared/json.ts';
import type { Mind, Said } from './mind.ts';

/** Works at the tasks of the practice's board, as a model would: files scanned letters, and answers other tasks. */
export const taskMind: Mind = ({ messages, tools }) => {
  if (!tools.some(({ name }) => name === 'complete_task')) return undefined;
  const claimed = jsonIn(messages[0]?.text ?? '');
  const answers = messages.filter(({ role }) => role === 'tool').map(({ text }) => jsonIn(text));
  const id = claimed.task_id;
  const document = asObject(claimed.document);
  const call = (name: string, args: object): Said => ({ calls: [{ name, args: { ...args } }] });

  const pages = asArray(document.pages).map(asObject);
  if (pages.length && !claimed.patient) {
    const written = [...pages.map(({ text }) => text), document.text_recognized_before].join('\n');
    if (!answers.length) return call('find_patient', { query: /\b\d{13}\b/.exec(written)?.[0] ?? 'unknown' });
    if (answers.length === 1) {
      const [patient] = asArray(answers[0]!.patients).map(asObject);
      const title = written.split('\n').find((line) => line.trim()) ?? 'Document';
      const filed = {
        from_task_id: id,
        pages: pages.map(({ page }) => page),
        title: title.trim().slice(0, 80),
      };
      const doctor = asObject(claimed.doctor).doctor_id;
      return call('create_task', {
        ...filed,
        ...(patient ? { patient_id: patient.patient_id } : { doctor_id: doctor }),
      });
    }
    return call('complete_task', { task_id: id });
  }
  if (!answers.length)
    return call('add_comment', {
      task_id: id,
      text: `Lu : « ${claimed.title} ». (Réponse de la démonstration.)`,
    });
  return call('assign_task', { task_id: id, assignee: 'back' });
};

/** The first message has a sentence before its JSON. */
const jsonIn = (text: string) => asObject(parseJson(text.slice(text.indexOf('{'))));
