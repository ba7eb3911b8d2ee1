/*
 * Lets dictation read and fill a form through a common target. formTarget joins the field schema
 * with the live state of useRecordForm: read gives the present content as text, and apply writes
 * an answer and reports the outcome. A successful outcome carries an undo that works on the state
 * at the time it is called.
 */
import i18next from 'i18next';
import type { FormFieldSchema } from '#shared/documents/forms/field-schema.ts';
import type { FormState } from '#shared/documents/forms/form-def.ts';
import type { FillOutcome, FillTarget } from '../../record/extension-points.ts';
import { alreadyFilled } from '../../record/fill/fill-text.ts';
import type { useRecordForm } from './use-record-form.ts';

/** Fills the fields that the user has left as they were. Returns undefined for a form that can't be filled. */
export function formTarget(
  schema: FormFieldSchema,
  { empty, owner, read, fill }: ReturnType<typeof useRecordForm>['live'],
  { patientId, title }: { patientId: number; title: string },
): FillTarget | undefined {
  if (!schema.fields.length) return undefined;
  return {
    ...{ patientId, key: `form:${title}`, place: 'forms', owner },
    slot: { kind: 'form', name: title, fields: schema.fields },
    read() {
      // Empty values are left out, so the text holds only what is filled in.
      const lines = Object.entries(schema.toRecord(read())).flatMap(([key, value]) =>
        value ? `${key}: ${value}` : [],
      );
      return { text: lines.join('\n'), snapshot: null };
    },
    apply(answer) {
      if (answer.kind !== 'form' || !Object.keys(answer.fields).length)
        return info(i18next.t('aiDictation.form.nothing', 'Rien pour ce formulaire'));
      const before = read();
      // The state before filling is kept, because undo takes the former values from it.
      const { changes, kept, hidden } = schema.fill(answer.fields, before, empty);
      const leftOut = hidden.map(({ key, french }) => i18next.t(key, french)).join(', ');
      const text =
        leftOut && i18next.t('aiDictation.form.leftOut', 'À compléter : {{fields}}', { fields: leftOut });
      // Nothing could be written. Fields that were left out are named first, then the user's kept
      // entries are mentioned, and otherwise the form already holds the answer.
      if (!Object.keys(changes).length) {
        if (text) return info(text);
        return kept
          ? info(i18next.t('aiDictation.cue.keptYours', 'Votre saisie est gardée'))
          : alreadyFilled();
      }
      fill(changes, changes);
      // Former values of the fields that still hold exactly what was filled in. If two were filled
      // and the user has since edited one, undo restores only the other.
      const untouched = (): FormState => {
        const now = read();
        return Object.fromEntries(
          Object.keys(changes).flatMap((name) =>
            now[name] === changes[name] ? [[name, before[name]!]] : [],
          ),
        );
      };
      return {
        ...{ kind: 'ok', text, applied: { fields: changes, kept } },
        holds: () => Object.keys(untouched()).length > 0,
        undo: () => fill(untouched()),
      };
    },
  };
}

const info = (text: string): FillOutcome => ({ kind: 'info', text });
