/*
 * Lists the rules that choose a document's label by words in folder names, and lets someone with
 * write access move, delete and add them. The practice's own rules stand first, then the built-in
 * ones, then the fallback label. Each edit, whether from a row's buttons or from the form, is one
 * Change sent through the same save action, and its pending state locks all of these controls.
 */
import { ActionIcon, Button, Group, Select, Stack, Text, TextInput, Tooltip } from '@mantine/core';
import { IconArrowDown, IconArrowUp, IconTrash } from '@tabler/icons-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  builtInTypeRules,
  isRuleWord,
  LAB_RESULT_LABEL,
  LONGEST_RULE_WORD,
} from '#shared/labs/type-words.ts';
import { type AnswerOf, type InputOf, useAction, useAnswer } from '../data/operations.ts';
import { withShownName } from '../files/labels.ts';
import { NamedIcon } from '../ui/forms/named-icon.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';

/**
 * Both types are read off the operations, so a change to an operation's shape shows up here as a
 * type error and not as a second definition gone stale.
 */
type Label = AnswerOf<'get-regibox-type-rules'>['labels'][number];
type Change = InputOf<'change-regibox-type-rules'>['change'];

/** The practice's rules that give a delivery its label by the names of its folders. */
export function RegiboxTypeRules({ readOnly }: { readOnly: boolean }) {
  const { t } = useTranslation();
  const answer = useAnswer('get-regibox-type-rules', {});
  const save = useAction('change-regibox-type-rules');
  // Builds an icon button from the change it sends; the label is only read aloud, as the icon has
  // no text. While one change is being saved all buttons are off, so a move is never sent against
  // an order that is just changing.
  const button = (label: string, icon: ReactNode, change: Change, isPossible = true) => (
    <ActionIcon
      aria-label={label}
      disabled={!isPossible || save.isPending}
      onClick={() => save.mutate({ change })}
    >
      {icon}
    </ActionIcon>
  );
  // Moves stop at the ends: of three rules, index 0 can't go up and index 2 can't go down, since 2
  // < 2 is false. The built-in rules and the fallback get no buttons, so they can't be changed
  // here.
  return (
    <Section title={t('regiboxPage.typeRules.title', 'Type des documents')}>
      <Text c="dimmed">
        {t(
          'regiboxPage.typeRules.hint',
          'Le premier mot trouvé dans le nom d’un dossier donne son type au document, pour tout le cabinet.',
        )}
      </Text>
      <Answered by={answer}>
        {({ rules, labels }) => (
          <>
            <Stack gap="xs">
              {rules.map(({ uuid: ruleUuid, word, fileTypeId }, index) => (
                <Group key={ruleUuid} gap={0} wrap="nowrap" justify="space-between">
                  <Rule condition={`« ${word} »`} labels={labels} labelId={fileTypeId} />
                  {!readOnly && (
                    <ActionIcon.Group>
                      {button(
                        t('regiboxPage.typeRules.moveUp', 'Monter'),
                        <IconArrowUp size={16} />,
                        { kind: 'regibox-rule-move', ruleUuid, direction: -1 },
                        index > 0,
                      )}
                      {button(
                        t('regiboxPage.typeRules.moveDown', 'Descendre'),
                        <IconArrowDown size={16} />,
                        { kind: 'regibox-rule-move', ruleUuid, direction: 1 },
                        index < rules.length - 1,
                      )}
                      {button(
                        t('commonButtons.delete', 'Supprimer'),
                        <IconTrash size={16} color="var(--mantine-color-error)" />,
                        { kind: 'regibox-rule-delete', ruleUuid },
                      )}
                    </ActionIcon.Group>
                  )}
                </Group>
              ))}
              <Stack gap="xs" c="dimmed">
                {builtInTypeRules.map(({ word, fileTypeId }) => (
                  <Rule key={word} condition={`« ${word} »`} labels={labels} labelId={fileTypeId} />
                ))}
                <Rule
                  condition={t('regiboxPage.typeRules.otherwise', 'Sinon')}
                  labels={labels}
                  labelId={LAB_RESULT_LABEL}
                />
              </Stack>
            </Stack>
            {!readOnly && (
              <NewRule
                labels={labels}
                isBusy={save.isPending}
                onAdd={(change, onSuccess) => save.mutate({ change }, { onSuccess })}
              />
            )}
          </>
        )}
      </Answered>
    </Section>
  );
}

function Rule({ condition, labels, labelId }: { condition: string; labels: Label[]; labelId: number }) {
  const { t } = useTranslation();
  // The label may be absent from the list or still be there marked as deleted. Both strike the
  // line through and turn on the tooltip, but an absent label also leaves out the icon and the
  // name, so only the condition and the arrow remain.
  const label = labels.find(({ id }) => id === labelId);
  const isRemoved = !label || label.deleted;
  return (
    <Tooltip
      label={t('regiboxPage.typeRules.deletedType', 'Ce type est supprimé : la règle ne s’applique plus.')}
      disabled={!isRemoved}
    >
      <Group gap="sm" td={isRemoved ? 'line-through' : undefined}>
        {condition} →{label && <NamedIcon name={label.icon} color={label.color} />}
        {label && withShownName(label, t).name}
      </Group>
    </Tooltip>
  );
}

function NewRule({
  labels,
  isBusy,
  onAdd,
}: {
  labels: Label[];
  isBusy: boolean;
  onAdd(change: Change, done: () => void): void;
}) {
  // The form keeps its entries until the parent reports success through the callback given to
  // onAdd. After a refused change the word and the label are still there to be corrected.
  const { t } = useTranslation();
  const [word, setWord] = useState('');
  // The select works with strings, so the id is kept as text and turned back on adding: '7'
  // becomes 7.
  const [labelId, setLabelId] = useState<string | null>(null);
  const canAdd = !isBusy && isRuleWord(word) && labelId !== null;
  const add = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Number(null) is 0, so a missing choice has to stop here and not go out as an id.
    if (!canAdd) return;
    onAdd({ kind: 'regibox-rule-add', word, fileTypeId: Number(labelId) }, () => {
      setWord('');
      setLabelId(null);
    });
  };
  // Deleted labels aren't offered, as a rule that uses one would be shown struck through at once.
  return (
    <form onSubmit={add}>
      <Group gap="sm" align="end" wrap="nowrap">
        <TextInput
          label={t('regiboxPage.typeRules.word', 'Mot')}
          placeholder="lns"
          flex={2}
          maxLength={LONGEST_RULE_WORD}
          value={word}
          onChange={(event) => setWord(event.currentTarget.value)}
        />
        <Select
          label={t('regiboxPage.typeRules.type', 'Type')}
          flex={3}
          data={labels
            .filter((label) => !label.deleted)
            .map((label) => ({ value: String(label.id), label: withShownName(label, t).name }))}
          value={labelId}
          onChange={setLabelId}
        />
        <Button type="submit" variant="default" disabled={!canAdd}>
          {t('regiboxPage.typeRules.add', 'Ajouter')}
        </Button>
      </Group>
    </form>
  );
}
