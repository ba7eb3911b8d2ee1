/*
 * Holds what the user has typed into a prescription and its title, laid over the stored record,
 * and offers the ways to save, send, remove or close it. Checks run before the title is saved or
 * the request is sent, and what they find is kept as errors and brings the user to the right tab.
 * Requests that must succeed before the next step are turned into true or false, so the dialog
 * closes only when the step before it allows it.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { courseState, hasTitle } from '#shared/healthnet/course-state.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import {
  type OrdonnanceErrors,
  type TitreEntry,
  validateCnsOrdonnance,
  validateTitre,
} from '#shared/healthnet/validation.ts';
import { useAction } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { useSaveBeforeClose } from '../../ui/pages/save-before-close.ts';
import { useToday } from '../../ui/today.ts';
import type { CourseTab } from '../modals.ts';
import { type Draft, draftOf, fieldsOfDraft } from './draft.ts';

interface Opened {
  course: OrdonnanceRecord;
  config: HealthNetConfig;
  matricule: string;
  isNew: boolean;
  setTab(tab: CourseTab): void;
  onClose(): void;
}

/**
 * Taken from the hook itself, so components that receive it follow whatever it returns.
 */
export type Editing = ReturnType<typeof usePrescriptionEditing>;

/** What is typed into a prescription, and the ways in which it is saved. */
export function usePrescriptionEditing({ course, config, matricule, isNew, setTab, onClose }: Opened) {
  const { t } = useTranslation();
  const today = useToday();
  const { id } = course;
  const isDraft = course.status === 'draft' || course.status === 'tosend';
  // What the CNS has refused can be corrected and sent again.
  const isEditable = isDraft || course.status === 'ko';
  // Only what was typed is kept here, so that the other fields follow the stored prescription.
  const [typed, setTyped] = useState<Partial<Draft>>({});
  // Kept apart from the other fields: saving the draft doesn't include it, and only saveTitle
  // sends it.
  const [typedTitle, setTypedTitle] = useState<Partial<TitreEntry>>({});
  const [errors, setErrors] = useState<OrdonnanceErrors>({});
  const [isOpen, setOpen] = useState(false);
  // Typed values win over stored ones. A field that wasn't touched keeps following the course when
  // it is loaded again.
  const draft: Draft = { ...draftOf(course, config), ...typed };
  // Null unless the course relies on a title and doesn't have one yet, and saveTitle then does
  // nothing. The defaults come before what was typed, so that typing replaces them.
  const titleEntry: TitreEntry | null =
    course.source === 'titre' && !hasTitle(course)
      ? {
          titre: 'DIE',
          titreBy: course.titreBy === 'other' ? 'other' : 'patient',
          validFrom: '',
          validTo: '',
          taux: config.taux,
          ...typedTitle,
        }
      : null;

  const save = useAction('save-healthnet-ordonnance');
  const saveTitle = useAction('save-healthnet-titre');
  const send = useAction('send-healthnet-ordonnance');
  const remove = useAction('delete-healthnet-ordonnance');
  // Turns a rejected request into false, so that callers can stop without a try block of their
  // own.
  const succeeds = (action: Promise<unknown>) =>
    action.then(
      () => true,
      () => false,
    );

  // A prescription that can't be edited counts as saved, so callers may go on. The given changes
  // come after the draft and win over it. What was typed is forgotten only after success; after a
  // failure it is still in the fields.
  const saveDraft = async (changes: { source?: 'cns' | 'titre' } = {}): Promise<boolean> => {
    if (!isEditable) return true;
    const isSaved = await succeeds(save.mutateAsync({ id, ...fieldsOfDraft(draft), ...changes }));
    if (isSaved) setTyped({});
    return isSaved;
  };
  // Not wrapped in succeeds: a failed save rejects here, so the caller learns of it. Nothing is
  // sent when nothing was typed.
  useSaveBeforeClose(async () => {
    if (isEditable && Object.keys(typed).length) await save.mutateAsync({ id, ...fieldsOfDraft(draft) });
  });
  // Returns true when there is something wrong. An empty result also matters, since it clears the
  // errors of an earlier attempt.
  const fail = (found: OrdonnanceErrors): boolean => {
    setErrors(found);
    if (Object.keys(found).length) setTab('ordonnance');
    return Object.keys(found).length > 0;
  };

  return {
    isDraft,
    isEditable,
    draft,
    errors,
    titleEntry,
    /** A text stands in a field and nothing was chosen for it, so that nothing can be saved or sent yet. */
    isOpen,
    setOpen,
    isTitleTyped: Object.keys(typedTitle).length > 0,
    isBusy: send.isPending || saveTitle.isPending,
    isSaving: save.isPending,
    change(changes: Partial<Draft>) {
      // Errors describe the values that were checked, so any change clears them until the next
      // check.
      setErrors({});
      setTyped((before) => ({ ...before, ...changes }));
    },
    changeTitle(changes: Partial<TitreEntry>) {
      setErrors({});
      setTypedTitle((before) => ({ ...before, ...changes }));
    },
    // Saves the whole draft along with the switched source, so nothing typed is lost by it.
    changeSource: () => saveDraft({ source: course.source === 'cns' ? 'titre' : 'cns' }),
    async saveAndClose() {
      if (await saveDraft()) onClose();
    },
    async saveTitle() {
      const fields = fieldsOfDraft(draft);
      // Checked together with the fields of the draft, which are also sent in the same request as
      // the title.
      if (!titleEntry || fail(validateTitre(fields, titleEntry, today))) return;
      if (await succeeds(saveTitle.mutateAsync({ id, ...fields, ...titleEntry }))) onClose();
    },
    async send() {
      // The course as it will be once saved, so that the checks and the deadline use what is typed
      // and not what was stored.
      const edited = { ...course, ...fieldsOfDraft(draft) };
      if (fail(validateCnsOrdonnance(edited, matricule, today, config))) return;
      const { deadline } = courseState(edited, today, config);
      // With 0 days left it is still in time; from -1 on, the user must confirm. No deadline means
      // no question.
      const isLate = !!deadline && deadline.daysLeft < 0;
      const title = t('healthNet.ordonnance.lateTitle', 'Envoyer malgré le délai dépassé ?');
      const message = t(
        'healthNet.ordonnance.lateText',
        'L’ordonnance est du {{date}}. La CNS accepte les demandes pendant {{days}} jours.',
        { date: printedDay(edited.date), days: config.demautDeadlineDays },
      );
      const yes = t('healthNet.ordonnance.send', 'Envoyer à la CNS');
      if (isLate && !(await confirm({ title, message, yes }))) return;
      // The order matters: sending passes only the id, so the typed fields must be stored first.
      // If either step fails, the dialog stays open.
      if ((await saveDraft()) && (await succeeds(send.mutateAsync({ id })))) onClose();
    },
    async remove() {
      if (await succeeds(remove.mutateAsync({ id }))) onClose();
    },
    /** An untouched new prescription goes, a changed one is saved. What can't be saved stays until the user gives it up. */
    async close() {
      // The date comes from the draft, so one that was typed but not yet saved already counts as a
      // change.
      const isUntouched = isNew && course.status === 'draft' && !draft.date && !course.scanFileId;
      // The outcome is ignored on purpose of closing: the dialog closes even if the removal fails.
      if (isUntouched) await succeeds(remove.mutateAsync({ id }));
      else if (Object.keys(typed).length && !(await saveDraft())) {
        const title = t('healthNet.ordonnance.closeUnsaved', 'Fermer sans enregistrer l’ordonnance ?');
        if (!(await confirm({ title, yes: t('ui.close', 'Fermer') }))) return;
      }
      onClose();
    },
  };
}
