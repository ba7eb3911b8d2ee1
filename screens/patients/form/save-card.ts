import { use, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { formatMatricule, isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, useCreate, WindowDoctor } from '../../data/operations.ts';
import { useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import type { Patient } from '../current-patient.ts';
import { askSamePerson } from '../practice/same-person.tsx';
import { describeCardField } from './card-conflicts.ts';
import { type CardValues, cardOfValues, fieldsTogether, valuesOf } from './card-values.ts';
import type { Payer } from './payers-field.tsx';
import type { Relative } from './relatives-field.tsx';
import { useSaveFamily } from './save-family.ts';

/** A card with what belongs to it. */
export interface FullCard extends CardValues {
  relatives: Relative[];
  payers: Payer[];
}

/** The cards that already hold a matricule. */
export type Holders = Extract<AnswerOf<'create-patient'>, object>['conflicts'];

interface Change {
  /** The stored card as it was when editing began. */
  stored: Patient | null;
  start: FullCard;
  values: FullCard;
  /** The relatives who get the new address as well. */
  movers: readonly number[];
  /** The user has seen those of the same name and birth date: this is somebody else. */
  isNamesake: boolean;
}

/**
 * Saves a new or changed card, then its relatives and payers, which report their own failures. Returns the card's id,
 * the cards that hold its number, or nothing if the user cancelled.
 */
export function useSaveCard(patientId: number | undefined) {
  const { t } = useTranslation();
  const create = useCreate();
  const edit = useRecordEdits('update-patient');
  const doctor = use(WindowDoctor);
  const saveFamily = useSaveFamily();
  /** The new card, if the form stays open after it was stored. From then on it is edited. */
  const created = useRef<number>(undefined);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');

  const save = async (
    change: Change,
    confirmSameNumberOwner = false,
  ): Promise<number | Holders | undefined> => {
    const { stored, start, values, movers, isNamesake } = change;
    // A new card may begin with the number that a laboratory gives for a newborn, which is his mother's.
    const givesUpNumber =
      stored && isCheckedRealMatricule(start.matricule) && !isCheckedRealMatricule(values.matricule);
    const question = {
      title: t('addOrUpdatePatient.numberGivenUpTitle', 'Retirer le matricule de cette fiche ?'),
      message: t(
        'addOrUpdatePatient.numberGivenUp',
        'Le matricule {{number}} est valable. Vos confrères le gardent sur leur fiche.',
        { number: formatMatricule(start.matricule) },
      ),
      yes: t('addOrUpdatePatient.giveNumberUp', 'Retirer le matricule'),
    };
    if (givesUpNumber && !confirmSameNumberOwner && !(await confirm(question))) return;
    const { relatives, payers, ...typed } = values;
    const storedId = patientId ?? created.current;
    /** The card as it was stored: with a colleague's changes, if there were any. */
    let written = typed;
    const answer = storedId
      ? await edit(
          {
            record: stored,
            read: (card: Patient) => valuesOf(card, other),
            write(values, before) {
              written = values;
              return { id: storedId, ...cardOfValues(values, before, other), confirmSameNumberOwner };
            },
            describe: describeCardField(t),
            together: fieldsTogether,
          },
          typed,
        )
      : await create(
          'create-patient',
          { ...cardOfValues(typed, null, other), isNamesake, confirmSameNumberOwner },
          async (id) => {
            if (typeof id === 'number') created.current = id;
          },
        );
    if (!storedId && created.current) return save(change);
    if (typeof answer === 'object' && 'error' in answer) return answer.conflicts;
    if (typeof answer === 'object' && 'warning' in answer) {
      const question = {
        title: t('addOrUpdatePatient.samePersonTitle', 'Est-ce la même personne ?'),
        message: t('addOrUpdatePatient.samePerson', 'Ce numéro est aussi celui de {{holders}}.', {
          holders: answer.holders.map((holder) => `${fullName(holder)} (${holder.doctorName})`).join(', '),
        }),
        yes: t('addOrUpdatePatient.isSamePerson', 'Oui, la même'),
      };
      return (await confirm(question)) ? save(change, true) : undefined;
    }
    const id = typeof answer === 'number' ? answer : storedId!;
    const failures = typeof answer === 'number' ? [] : (answer.matriculePropagationFailures ?? []);
    // If the user goes back to the form from here, he goes on with this card.
    created.current = id;
    const failed = failures.filter(({ doubtful }) => !doubtful);
    for (const { code, doubtful } of failures) {
      const other = doubtful && { doctorCode: code, patientId: doubtful.patientId };
      const own = { doctorCode: doctor!, patientId: id };
      if (other)
        await askSamePerson({ own, other, isChangeCopied: true, edit: doubtful.edit }).catch(notifyError);
    }
    if (failed.length > 0) {
      notifyWarning(
        t('patient.matriculePropagationFailed', 'La fiche n’a pas pu être corrigée chez {{doctors}}.', {
          doctors: failed.map(({ doctorName, code }) => doctorName ?? code).join(', '),
        }),
      );
    }
    await saveFamily(id, { before: start, after: { ...written, relatives, payers }, movers });
    if (failed.length === 0) {
      notifySuccess(
        patientId
          ? t('patient.updateSuccess', 'Fiche enregistrée.')
          : t('patient.addSuccess', 'Patient ajouté.'),
      );
    }
    return id;
  };
  return save;
}
