/*
 * Shows appointment reasons as cards, where they can be added, edited, deleted and assigned to
 * persons. All data and all writes come through the store in the props, so the same cards serve an
 * online and an offline agenda. The cards wait for both the persons and the reasons. Which form is
 * open is kept in the list, while each card asks for its own confirmation and works out its own
 * selection of persons.
 */
import { Badge, Card, Group, MultiSelect, Stack, Text, Title } from '@mantine/core';
import { IconCheck, IconPaperclip } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PracticeReason } from '#shared/agenda/practice.ts';
import { type AppointmentReason, reasonDisplayText } from '#shared/agenda/reasons.ts';
import { hasText } from '#shared/agenda/translated-text.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { ColourDot } from '../fields/colours.tsx';
import { TranslatedTextTabs } from '../fields/translated-text-tabs.tsx';
import { CardGrid } from './card-grid.tsx';
import { AppointmentReasonFormModal } from './reason-form.tsx';
import type { ReasonStore } from './reason-store.ts';
import { RowButtons } from './row-buttons.tsx';

/**
 * The fields of an online practice are optional, because an offline reason lacks them. Code that
 * reads them must cope with undefined.
 */
type Reason = AppointmentReason & Partial<PracticeReason>;

/** `isOnline` adds what patients see and may do. `beside` is shown at the end of each card. */
export function AppointmentReasonCards(props: {
  store: ReasonStore;
  isOnline: boolean;
  /**
   * Called once per reason on each render; its result becomes the last child of that card.
   */
  beside?(reason: Reason): ReactNode;
}) {
  const { store, isOnline, beside } = props;
  const { t } = useTranslation();
  // Null is closed, 'new' is an empty form, and a reason is the one being edited.
  const [editing, setEditing] = useState<Reason | 'new' | null>(null);
  // The two answers are nested because a card needs the persons for its choices. The form is
  // mounted only while `editing` is set, so it takes its starting values anew at each opening.
  return (
    <Answered by={store.persons}>
      {(persons) => (
        <Answered by={store.reasons}>
          {(listed) => (
            <CardGrid add={t('doctorSettings.addReason', 'Ajouter un motif')} onAdd={() => setEditing('new')}>
              {listed.map((reason) => (
                <ReasonCard
                  key={reason.id}
                  {...{ reason, persons, store, isOnline }}
                  onEdit={() => setEditing(reason)}
                >
                  {beside?.(reason)}
                </ReasonCard>
              ))}
              {editing && (
                <AppointmentReasonFormModal
                  reason={editing === 'new' ? null : editing}
                  save={store.save}
                  isOnline={isOnline}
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
  reason: Reason;
  /**
   * Everyone who can be chosen, as opposed to `reason.persons`, which holds those already
   * assigned.
   */
  persons: readonly { id: number; name: string }[];
  store: ReasonStore;
  isOnline: boolean;
  onEdit(): void;
  children: ReactNode;
}) {
  const { reason, persons, store, isOnline, onEdit, children } = props;
  const { t, i18n } = useTranslation();
  // The name in the user's language serves as the title, in the confirmation and for the buttons
  // of the card.
  const name = reasonDisplayText(reason.reasonName, i18n.language);
  // These two mutations belong to the store and are shared by all cards, so a pending one may
  // concern another reason. That is why the id is compared below.
  const { assign, remove } = store;
  const storedIds = reason.persons.map(({ personId }) => personId);
  // While a choice is being saved, the next one builds on it.
  const isAssigning = assign.isPending && assign.variables.id === reason.id;
  // Example: person 1 is stored and 2 is added, so [1, 2] is on its way. The select shows [1, 2]
  // at once, and adding 3 then sends [1, 2, 3]. Built on the stored ids, it would send [1, 3] and
  // lose person 2. When nothing is pending, the stored ids count again.
  const personIds = isAssigning ? assign.variables.personIds : storedIds;
  // The promise settles once the user has answered; the card stays unchanged until then.
  const askAndRemove = async () => {
    const isConfirmed = await confirm({
      title: t('doctorSettings.deleteReason', 'Supprimer le motif'),
      message: t(
        'doctorSettings.confirmDeleteReason',
        'Voulez-vous vraiment supprimer le motif « {{name}} » ?',
        { name },
      ),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    // Declining sends nothing. The store's `remove` takes the bare id, not an object.
    if (isConfirmed) remove.mutate(reason.id);
  };
  // The test for showing the select uses the stored ids, not the pending ones, so with a single
  // person it stays in place until the stored reason has somebody. Ids become strings for the
  // select and numbers again before they are sent. Each change sends the complete list of persons.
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
          {reason.isPrivate && <Badge color="red">{t('doctorSettings.isPrivate', 'Privé')}</Badge>}
          {reason.isAutoApprove && (
            <Badge color="green" leftSection={<IconCheck size={12} />}>
              {t('doctorSettings.isAutoApprove', 'Approbation automatique')}
            </Badge>
          )}
        </Group>
        {isOnline && <BookingTexts reason={reason} />}
        {/* A single person needs the choice only to get a reason that nobody offers. */}
        {(persons.length > 1 || storedIds.length === 0) && (
          <MultiSelect
            searchable
            hidePickedOptions
            label={t('doctorSettings.practitioners', 'Praticiens')}
            description={t('doctorSettings.practitionersHint', 'Ce motif n’est proposé que chez eux.')}
            placeholder={t('doctorSettings.select', 'Choisir')}
            data={persons.map(({ id, name }) => ({ value: String(id), label: name }))}
            value={personIds.map(String)}
            onChange={(ids) => assign.mutate({ id: reason.id, personIds: ids.map(Number) })}
          />
        )}
        {children}
      </Stack>
    </Card>
  );
}

/**
 * The parts of a card that concern a patient's booking, shown only for an online agenda.
 */
function BookingTexts({ reason }: { reason: Reason }) {
  const { t } = useTranslation();
  // May be a number, null or undefined. The check on the type keeps 0 as a real limit, shown as 0
  // hours before, where a truth test would call it no limit.
  const hours = reason.cancellationHoursBefore;
  // The message is left out when no language has any text. The attachment texts depend on the
  // switch alone, so requirements that were written but are not in force stay hidden here.
  return (
    <>
      <Text>
        {typeof hours === 'number'
          ? t('doctorSettings.cancellation', 'Annulation : jusqu’à {{hours}} h avant', { hours })
          : t('doctorSettings.noCancellationLimit', 'Annulation : sans limite')}
      </Text>
      {hasText(reason.descriptionMessage) && (
        <div>
          <Text fw={600}>{t('doctorSettings.patientMessage', 'Message au patient')}</Text>
          <TranslatedTextTabs texts={reason.descriptionMessage} />
        </div>
      )}
      {reason.isAttachmentRequired && (
        <div>
          <Group gap="xs">
            <IconPaperclip size={16} />
            <Text fw={600}>{t('doctorSettings.isAttachmentRequired', 'Pièce jointe requise')}</Text>
          </Group>
          <TranslatedTextTabs texts={reason.attachmentRequirements} />
        </div>
      )}
    </>
  );
}
