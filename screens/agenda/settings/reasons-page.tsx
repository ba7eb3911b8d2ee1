/*
 * Shows a doctor's appointment reasons as cards, from which they are added, edited, deleted and
 * given to persons. The grid is nested in the answers for both persons and reasons, so a card has
 * the full list to choose from. The list holds which reason the form is open on, while each card
 * has its own actions for deleting and assigning. A change of persons is sent at once, without a
 * form.
 */
import { Badge, Card, Group, MultiSelect, Stack, Text, Title } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { type AppointmentReason, reasonDisplayText } from '#shared/agenda/reasons.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { confirm } from '../../ui/confirm.tsx';
import { WorkspacePage } from '../../ui/layouts.tsx';
import { Answered } from '../../ui/states.tsx';
import { ColourDot } from '../fields/colours.tsx';
import { RegistrationGate } from '../page/agenda-gate.tsx';
import { CardGrid } from './card-grid.tsx';
import { AppointmentReasonFormModal } from './reason-form.tsx';
import { RowButtons } from './row-buttons.tsx';

/** The doctor's appointment reasons, and who offers each. */
export function CalendarDoctorSettingsPage() {
  // The cards are a component of their own, so their queries start only when the gate renders
  // them.
  return (
    <WorkspacePage>
      <RegistrationGate>
        <AppointmentReasonCards />
      </RegistrationGate>
    </WorkspacePage>
  );
}

function AppointmentReasonCards() {
  const { t } = useTranslation();
  const reasons = useAnswer('agenda-reasons', {});
  const persons = useAnswer('agenda-persons', {});
  // Null keeps the form closed, 'new' opens it without a reason, and a reason opens it on that
  // one.
  const [editing, setEditing] = useState<AppointmentReason | 'new' | null>(null);
  return (
    <Answered by={persons}>
      {(offering) => (
        <Answered by={reasons}>
          {(listed) => (
            <CardGrid add={t('doctorSettings.addReason', 'Ajouter un motif')} onAdd={() => setEditing('new')}>
              {listed.map((reason) => (
                <ReasonCard
                  key={reason.id}
                  reason={reason}
                  persons={offering}
                  onEdit={() => setEditing(reason)}
                />
              ))}
              {editing && (
                <AppointmentReasonFormModal
                  reason={editing === 'new' ? null : editing}
                  onClose={() => setEditing(null)}
                />
              )}
            </CardGrid>
          )}
        </Answered>
      )}
    </Answered>
  );
}

function ReasonCard(props: {
  reason: AppointmentReason;
  persons: readonly CalendarPerson[];
  onEdit(): void;
}) {
  const { reason, persons, onEdit } = props;
  const { t, i18n } = useTranslation();
  // Picked for the current language, and reused in the question before deleting and in the labels
  // of the buttons.
  const name = reasonDisplayText(reason.reasonName, i18n.language);
  const remove = useAction('delete-agenda-reason', {
    done: t('doctorSettings.reasonDeleted', 'Motif supprimé'),
  });
  // Belongs to this card alone, so its pending state and variables never concern another reason.
  const assign = useAction('update-agenda-reason');
  // With [1] stored, choosing 2 sends [1, 2]; choosing 3 before the answer sends [1, 2, 3] and not
  // [1, 3]. A pending empty choice is shown as well, since an empty array is truthy. Once nothing
  // is pending, these stored ids count again.
  const storedIds = reason.persons.map(({ personId }) => personId);
  // While a choice is being saved, the next one builds on it.
  const personIds = (assign.isPending && (assign.variables.personIds as number[])) || storedIds;
  const askAndRemove = async () => {
    // Deleting waits for the answer, and the message names the reason.
    const isConfirmed = await confirm({
      title: t('doctorSettings.deleteReason', 'Supprimer le motif'),
      message: t(
        'doctorSettings.confirmDeleteReason',
        'Voulez-vous vraiment supprimer le motif "{{name}}" ?',
        {
          name,
        },
      ),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    if (isConfirmed) remove.mutate({ id: reason.id });
  };
  // The picker works with strings, so id 7 becomes '7' and is turned back with Number. Each change
  // sends the whole selection, not the difference. Whether a single person sees the picker depends
  // on the stored ids, so it doesn't vanish while the first choice is still being saved.
  return (
    <Card data-reason-card={name}>
      <Stack gap="sm">
        <Group gap="sm" wrap="nowrap">
          {reason.color && <ColourDot colour={reason.color} />}
          <Title order={2} flex={1} lineClamp={1} title={name}>
            {name}
          </Title>
          <RowButtons name={name} onEdit={onEdit} onDelete={askAndRemove} />
        </Group>
        <Group gap="sm">
          <Text>
            {t('doctorSettings.duration', 'Durée : {{minutes}} min', { minutes: reason.durationMinutes })}
          </Text>
          {reason.isDefault && <Badge color="blue">{t('doctorSettings.isDefault', 'Par défaut')}</Badge>}
        </Group>
        {/* A single person needs the choice only to get a reason that nobody offers. */}
        {(persons.length > 1 || storedIds.length === 0) && (
          <MultiSelect
            searchable
            label={t('doctorSettings.practitioners', 'Praticiens')}
            description={t('doctorSettings.practitionersHint', 'Ce motif n’est proposé que chez eux.')}
            placeholder={t('doctorSettings.select', 'Choisir')}
            data={persons.map(({ id, name }) => ({ value: String(id), label: name }))}
            value={personIds.map(String)}
            onChange={(ids) => assign.mutate({ id: reason.id, personIds: ids.map(Number) })}
          />
        )}
      </Stack>
    </Card>
  );
}
