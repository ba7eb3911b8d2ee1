/*
 * Books and changes agenda entries in a dialog that can run in two steps, a first appointment and
 * then one linked to it. The form writes to `typed`; each render lays the default reasons over it
 * as `values`, and these are what is checked and sent. `save` chooses between booking, updating
 * and replacing. Its answer decides whether the editor closes, goes on to the linked appointment,
 * or turns to one that an earlier attempt had booked. While a stored entry is open, newer readings
 * of it are merged into what was typed.
 */
import { Alert, Button, Checkbox } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { type CalendarPerson, hasDoctenaCalendar } from '#shared/agenda/persons.ts';
import { fold } from '#shared/text.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog, DialogCloseButton } from '../../ui/pages/dialog.tsx';
import { mayLeavePage } from '../../ui/pages/leave-page.ts';
import { isReversed } from '../fields/period-fields.tsx';
import { useOpenDoctorDossier } from '../open-dossier.ts';
import { type Editing, useAgendaView, useViewSlice } from '../view-store.ts';
import {
  childValues,
  type EditorValues,
  hasReason,
  inviteAddress,
  isExpectedAtDoctena,
  isPatientOf,
  newValues,
  valuesOf,
  withDefaultDoctenaReason,
  withDefaultReason,
  withLatest,
} from './editor-values.ts';
import { BookedEarlier, LinkedEntries, RemoveButton, StoredEntryLinks } from './entry-actions.tsx';
import { EventEditorForm } from './event-editor-form.tsx';
import { bookEntry, type Draft, HalfReplacedError, type Parent, replaceEntry, updateEntry } from './save.ts';

/** Shows the editor while the view has something in `editing`. */
export function AppointmentEditor({ persons }: { persons: readonly CalendarPerson[] }) {
  const agenda = useAgendaView();
  const editing = useViewSlice((state) => state.editing);
  const openDossier = useOpenDoctorDossier();
  const close = () => agenda.set({ editing: null });
  const tellBooked = ({ person, values: { patient, appointmentType, startAt } }: Draft) => {
    const expected = agenda.patientFor(person);
    // The id alone doesn't tell patients apart, as a card and an agenda patient can have the same
    // number.
    const isExpected = patient?.id === expected?.id && patient?.source === expected?.source;
    if (isExpected && appointmentType !== 'note') agenda.state.bookingFor?.onBooked({ startAt, person });
  };
  // The view outlives the page, but an editor that was left doesn't come back.
  useEffect(() => () => agenda.set({ editing: null }), [agenda]);
  // Closing unmounts `Editor` with all its state, so the next entry starts with fresh values and a
  // new request key.
  if (!editing) return null;
  const { doctorCode } = editing.person;
  return (
    // Patients, cards, reasons and note types are those of the person's doctor, whichever account is open.
    <WindowDoctor value={doctorCode}>
      <Editor
        editing={editing}
        candidates={persons.filter((each) => each.doctorCode === doctorCode && each.isSelectableAsChild)}
        onClose={close}
        onBooked={tellBooked}
        onOpenCard={(patientId) => openDossier(doctorCode, patientId).catch(notifyError)}
      />
    </WindowDoctor>
  );
}

interface Props {
  editing: Editing;
  /** The persons who can hold a linked appointment. */
  candidates: readonly CalendarPerson[];
  onClose(): void;
  /** Called with the new appointment. Of two linked ones, that is the first one's time with the second one's person. */
  onBooked(booked: Draft): void;
  onOpenCard(patientId: number): void;
}

function Editor({ editing, candidates, onClose, onBooked, onOpenCard }: Props) {
  const { t } = useTranslation();
  const [person, setPerson] = useState(editing.person);
  const [typed, setTyped] = useState(() =>
    editing.kind === 'new' ? newValues(editing) : valuesOf(editing.appointment),
  );
  // Set once the editor has gone on to the linked appointment.
  const [parent, setParent] = useState<Parent | null>(null);
  // What an earlier attempt had booked, once a retry has found that the editor now holds something else.
  const [earlier, setEarlier] = useState<Appointment | null>(null);
  const [wantsChild, setWantsChild] = useState(false);
  const [wantsReplacement, setWantsReplacement] = useState<boolean | null>(null);
  // From then on the editor holds the new appointment, and no longer follows the one that is being cancelled.
  const [isReplacing, setReplacing] = useState(false);
  const [isChanged, setChanged] = useState(false);
  const [isChecked, setChecked] = useState(false);
  const [sent, setSent] = useState<EditorValues | null>(null);
  // Made once per opened editor, so a retry after a failed attempt sends the same key again.
  const [requestKey] = useState(() => crypto.randomUUID());

  const [opened, setOpened] = useState(editing.kind === 'existing' ? editing.appointment : null);
  // Null during the linked step even if the first appointment is stored, so that the second one is
  // treated as new.
  const stored = parent ? null : opened;
  const isFollowed = opened !== null && stored === opened && !isReplacing;
  const latest = useAnswer(
    'agenda-appointment',
    { id: opened?.id ?? 0 },
    // What an earlier editor has read may be out of date.
    { enabled: isFollowed, gcTime: 0 },
  ).data;
  // Setting state while rendering makes React render again at once. It ends there because `opened`
  // is then `latest`. The merge needs the old `opened` as its base, to tell a colleague's change
  // from one typed here.
  if (isFollowed && latest && latest !== opened) {
    setTyped(withLatest(typed, opened, latest, sent));
    setOpened(latest);
  }
  const reasons = useAnswer('agenda-person-reasons', { person: person.id });
  // The zeros only fill the types: without a Doctena calendar the query is disabled.
  const doctenaReasons = useAnswer(
    'doctena-visit-reasons',
    { practiceId: person.doctenaPracticeId ?? 0, calendarId: person.doctenaCalendarId ?? 0 },
    { enabled: typed.appointmentType === 'doctena' && hasDoctenaCalendar(person) },
  );
  // The defaults aren't written back to `typed` here. They appear as soon as the reasons have
  // loaded, and until the form hands them back, `withLatest` still sees an empty reason as
  // untouched and can take over a colleague's choice.
  const values = withDefaultDoctenaReason(
    withDefaultReason(typed, reasons.data ?? [], stored !== null),
    doctenaReasons.data ?? [],
  );
  const isNote = values.appointmentType === 'note';
  // Leaves out the first appointment's person, not the current `person`, which in the linked step
  // is already one of these.
  const childPersons = candidates.filter(({ id }) => id !== editing.person.id);
  const canReplace = stored !== null && hasDoctenaCalendar(person) && isExpectedAtDoctena(stored, values);
  // The same name is most often the same patient's other entry, whom Doctena needn't write to.
  const isNamesake = fold(stored?.patientFullName ?? '') === fold(values.patient?.displayName ?? '');
  // Null in `wantsReplacement` means that the user hasn't decided, and then the names do: "Thill
  // Paul" in place of "Muster Anna" starts out ticked, a second "Muster Anna" doesn't. Once a
  // replacement is under way, neither counts.
  const replaces = isReplacing || (canReplace && (wantsReplacement ?? !isNamesake));
  const canLink =
    !(isNote || parent || earlier || replaces) && person.isSelectableAsParent && childPersons.length > 0;
  // `wantsChild` stays true when its checkbox disappears, for example after a change to a note, so
  // it counts only together with `canLink`. In the linked step `canLink` is false, which makes the
  // next submit the last one.
  const goesOn = canLink && wantsChild;

  // Null means that the draft is dealt with, and an object that an earlier attempt had already
  // booked something. A new appointment that goes on to a linked one sends nothing yet: its draft
  // waits in `parent` until `bookEntry` gets both. A stored one is updated before the editor goes
  // on.
  const save = useMutation({
    async mutationFn(draft: Draft) {
      // Noted before the request, so that if the answer is lost, `withLatest` still recognises the
      // stored text as this editor's own and doesn't merge it in as a colleague's.
      setSent(draft.values);
      if (stored && replaces) {
        // Has to come before the request: an editor that still followed the old appointment could
        // take over its cancelled status.
        setReplacing(true);
        return replaceEntry(draft, stored, requestKey);
      }
      if (stored) await updateEntry(draft, stored);
      else if (!goesOn) return bookEntry(draft, parent, requestKey);
      return null;
    },
    onError(error) {
      // After a half-done replacement the next submit must take the same path, so the checkbox
      // stays ticked and locked. Any other error gives the choice back.
      setReplacing(error instanceof HalfReplacedError);
      notifyError(error);
    },
    onSuccess(found, draft) {
      setReplacing(false);
      // The editor stays open on the appointment that was found, with what still differs from it
      // as unsaved changes. Clearing `parent` makes it the stored one, so the next submit updates
      // or replaces it instead of booking again.
      if (found) {
        setEarlier(found.booked);
        setOpened(found.booked);
        setTyped(found.values);
        setPerson([editing.person, ...childPersons].find(({ id }) => id === found.booked.personId) ?? person);
        setParent(null);
        return;
      }
      if (!goesOn) {
        // `editing.kind` is still "new" after a retry has found an earlier booking, so that one is
        // reported too, once its changes are saved.
        if (editing.kind === 'new') onBooked({ ...draft, values: (parent ?? draft).values });
        return onClose();
      }
      // The id is set only if the first appointment is already stored.
      setParent({ ...draft, id: stored?.id });
      // There is a first person, because `goesOn` requires that `childPersons` isn't empty.
      setPerson(childPersons[0]!);
      // A first appointment from 09:00 to 09:30 gives a linked one from 09:30 to 10:00, until a
      // reason sets its own length.
      setTyped(childValues(draft.values));
      setChecked(false);
    },
  });
  const submit = () => {
    setChecked(true);
    // Incomplete values give false and send nothing. What is sent is `values`, so a default reason
    // that the user never touched is included.
    return isComplete(values, person, stored) && save.mutateAsync({ person, values });
  };
  const openCard = async (id: number) => {
    // Asked before anything closes, so that a refusal leaves the editor as it was.
    if (!(await mayLeavePage())) return;
    onClose();
    onOpenCard(id);
  };

  const titles = {
    new: isNote
      ? t('calendar.editor.newNote', 'Nouvelle note')
      : t('calendar.editor.newAppointment', 'Nouveau rendez-vous'),
    stored: isNote ? t('calendar.editor.modeNote', 'Note') : t('calendar.editor.appointment', 'Rendez-vous'),
    child: t('calendar.editor.childAppointment', 'Rendez-vous lié'),
  };
  // The card's id comes from the stored entry, so the button goes as soon as another patient is
  // chosen.
  const cardId = stored && isPatientOf(stored, values.patient) ? stored.externalPatientId : null;
  // Of two linked appointments only the second step offers the invitation, for the patient it has
  // taken over from the first.
  const address = !stored && !goesOn && inviteAddress(values, person);
  return (
    <Dialog
      title={`${titles[parent ? 'child' : stored ? 'stored' : 'new']} · ${person.name}`}
      size="form"
      centered={false}
      yOffset="8vh"
      isChanged={isChanged}
      onClose={onClose}
    >
      <Form
        key={parent ? 'child' : 'first'}
        submit={goesOn ? t('calendar.editor.continue', 'Continuer') : t('ui.save', 'Enregistrer')}
        onSubmit={submit}
        beside={
          <>
            {stored && <RemoveButton person={person} entry={stored} onRemoved={onClose} />}
            {cardId && (
              <Button variant="default" disabled={save.isPending} onClick={() => openCard(cardId)}>
                {t('patientsPage.openDossier', 'Ouvrir le dossier')}
              </Button>
            )}
            <DialogCloseButton variant="default" disabled={save.isPending}>
              {stored ? t('ui.close', 'Fermer') : t('ui.cancel', 'Annuler')}
            </DialogCloseButton>
          </>
        }
      >
        {earlier && <BookedEarlier entry={earlier} />}
        {stored && ['rejected', 'cancelled'].includes(stored.appointmentStatus) && (
          <Alert color="orange" icon={<IconAlertTriangle />} role="alert">
            {t(
              'calendar.editor.calledOff',
              'Ce rendez-vous est annulé. Pour le rétablir, changez son statut.',
            )}
          </Alert>
        )}
        {parent && <LinkedEntries entries={[{ ...parent.values, personFullName: parent.person.name }]} />}
        {stored && <StoredEntryLinks entry={stored} />}
        <EventEditorForm
          {...{ person, values, reasons, doctenaReasons, stored, isChecked }}
          childPersons={parent && childPersons}
          onChange={(changed) => {
            setTyped(changed);
            setChanged(true);
          }}
          onPersonChange={(chosen) => {
            setPerson(chosen);
            // The reasons are read per person, so the old choice is dropped and the next render
            // puts in the new person's default.
            setTyped({ ...values, appointmentReasonId: null });
          }}
        />
        {address && (
          <Checkbox
            name="sendInvite"
            label={t('calendar.editor.sendInvite', 'Inviter {{address}} dans l’application patient', {
              address,
            })}
            checked={values.sendInvite}
            onChange={(event) => setTyped({ ...values, sendInvite: event.currentTarget.checked })}
          />
        )}
        {canReplace && (
          <Checkbox
            name="replacePatient"
            label={t(
              'calendar.editor.replaceAtDoctena',
              'Chez Doctena aussi : annuler le rendez-vous de {{former}} et en prendre un pour {{patient}}',
              { former: stored.patientFullName, patient: values.patient?.displayName },
            )}
            disabled={isReplacing}
            checked={replaces}
            onChange={(event) => setWantsReplacement(event.currentTarget.checked)}
          />
        )}
        {canLink && (
          <Checkbox
            name="createChildAppointment"
            label={t('calendar.editor.createChild', 'Ajouter un rendez-vous lié chez une autre personne')}
            checked={wantsChild}
            onChange={(event) => setWantsChild(event.currentTarget.checked)}
          />
        )}
      </Form>
    </Dialog>
  );
}

/** An appointment that was stored without a patient may stay so. */
function isComplete(values: EditorValues, person: CalendarPerson, stored: Appointment | null): boolean {
  // Comes first because a reversed period rules out notes and appointments alike.
  if (isReversed(values)) return false;
  if (values.appointmentType === 'note') return values.noteTypeId !== null;
  // `isPatientOf` with null is true only for an entry stored without a patient, so removing the
  // patient of one that had him leaves it incomplete.
  return (
    hasReason(values, person) && (values.patient !== null || (stored !== null && isPatientOf(stored, null)))
  );
}
