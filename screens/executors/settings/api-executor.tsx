/*
 * Shows and edits one AI that works with a provider key: its key, model, way of working, limits,
 * current work and latest runs. The panel passes its props on to the parts. Model, mode and limits
 * leave as executor-update changes through the settings editor, while storing the key, trying the
 * model and starting the queue are actions of their own. What the AI is doing arrives separately
 * from the settings and may be undefined, so the parts read it with fallbacks. Fields keep typed
 * text to themselves until it is submitted.
 */
import { Autocomplete, Badge, Button, Group, NumberInput, PasswordInput, Stack, Text } from '@mantine/core';
import i18next from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { problemWords } from '#shared/ai/problems.ts';
import type { Language } from '#shared/languages.ts';
import { type AiLimit, type ApiExecutor, aiLimits } from '#shared/tasks/settings.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { useDoctorName } from '../../shell/context.ts';
import { AiRunRow } from '../../tasks/ai/ai-runs.tsx';
import { aiRunErrorText } from '../../tasks/ai/ai-texts.ts';
import { StopAiButton } from '../../tasks/ai/stop-button.tsx';
import { relativeTime } from '../../tasks/board/times.ts';
import { useNow } from '../../tasks/data/now.ts';
import type { SettingsEditor, ShownSettings } from '../../tasks/settings/settings.ts';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';

type HelperState = AnswerOf<'get-ai-helpers'>['helpers'][number];

interface Props {
  executor: ApiExecutor;
  settings: ShownSettings;
  editor: SettingsEditor;
  /**
   * Undefined while the helpers load or when none matches this executor. The parts then behave as
   * if there were no key, no work and nothing waiting.
   */
  state: HelperState | undefined;
}

/** An AI that works with a key of the practice: its key and model, what it may use, and what it is doing. */
export function ApiExecutorPanel(props: Props) {
  const { t } = useTranslation();
  const { executor, settings, editor, state } = props;
  const canEdit = settings.canEditInstructions;
  // Instructions belong to an executor by uuid; only the number of this one's is shown.
  const instructions = settings.instructions.filter(({ executorUuid }) => executorUuid === executor.uuid);
  return (
    <Stack gap="md">
      <KeyField key={state?.keyHint ?? ''} {...props} />
      <ModelField {...props} />
      <SegmentedControl
        aria-label={t('tasks.board.aiApiMode', 'Façon de travailler')}
        disabled={!canEdit}
        style={{ alignSelf: 'start' }}
        data={[
          { value: 'auto', label: t('tasks.board.aiApiModeAuto', 'Travaille toute seule') },
          { value: 'manual', label: t('tasks.board.aiApiModeManual', 'Travaille sur demande') },
        ]}
        value={executor.mode}
        onChange={(mode) =>
          editor.change({
            kind: 'executor-update',
            executorUuid: executor.uuid,
            mode: mode as 'auto' | 'manual',
          })
        }
      />
      <Text size="sm">
        {[
          t('tasks.board.aiApiInstructionsN', {
            count: instructions.length,
            defaultValue_one: '{{count}} consigne',
            defaultValue_other: '{{count}} consignes',
          }),
          t('tasks.board.aiApiWaitingN', {
            count: state?.waiting ?? 0,
            defaultValue_one: '{{count}} tâche en attente',
            defaultValue_other: '{{count}} tâches en attente',
          }),
        ].join(' · ')}
      </Text>
      <StateRow {...props} />
      <details>
        <summary>
          {t('tasks.board.aiApiLimits', 'Limites')}{' '}
          <Text span size="sm" c="dimmed">
            {Object.values(executor.limits).join(' · ')}
          </Text>
        </summary>
        <FormRow spans={[4, 4, 4]}>
          <LimitField
            {...props}
            field="steps"
            label={t('tasks.board.aiApiLimit_steps', 'Étapes par tâche')}
          />
          <LimitField
            {...props}
            field="minutes"
            label={t('tasks.board.aiApiLimit_minutes', 'Minutes par tâche')}
          />
          <LimitField
            {...props}
            field="perDay"
            label={t('tasks.board.aiApiLimit_perDay', 'Tâches par jour')}
          />
        </FormRow>
      </details>
      {!!state?.journal.length && <Journal runs={state.journal} />}
    </Stack>
  );
}

/**
 * Shows either a row with the key's hint or an input. Those who may not edit get the row; an
 * editor gets it while a key is stored and no replacement has begun, and gets the input at once
 * when there is no key. The panel uses the hint as the React key, so a changed hint mounts this
 * field afresh with nothing typed.
 */
function KeyField({ executor, settings, state }: Props) {
  const { t } = useTranslation();
  // Null means no replacement has begun. The replace button sets an empty string, which already
  // opens the input, so the two must stay distinct.
  const [typed, setTyped] = useState<string | null>(null);
  // Closes the input even if the new key has the same hint as the old one, when the React key does
  // not change and nothing is mounted afresh.
  const save = useAction('set-ai-helper-key', { onSuccess: () => setTyped(null) });
  const hint = state?.keyHint;
  const label = t('tasks.board.aiApiKey', 'Clé');
  if (!settings.canEditInstructions || (hint && typed === null))
    return (
      <Group gap="sm">
        <Text size="sm">{label}</Text>
        <Text size="sm" ff="monospace" c={hint ? undefined : 'dimmed'}>
          {hint ?? problemWords.nokey[i18next.language as Language]}
        </Text>
        {settings.canEditInstructions && (
          <Button size="compact-sm" variant="default" onClick={() => setTyped('')}>
            {t('tasks.board.aiApiKeyReplace', 'Remplacer la clé')}
          </Button>
        )}
      </Group>
    );
  // Enter calls this directly, past the disabled button, so blank text has to be stopped here as
  // well.
  const store = () => typed?.trim() && save.mutate({ executor: executor.uuid, key: typed });
  return (
    <Group gap="sm" align="end">
      <PasswordInput
        label={label}
        w="24rem"
        maxLength={600}
        autoFocus={!!hint}
        placeholder={hint ?? undefined}
        value={typed ?? ''}
        onChange={({ currentTarget }) => setTyped(currentTarget.value)}
        onKeyDown={({ key }) => {
          if (key === 'Enter') store();
          // Without a stored key there is no row to go back to: the input would stay open and
          // merely lose its text.
          if (key === 'Escape' && hint) setTyped(null);
        }}
      />
      <Button variant="default" disabled={!typed?.trim()} loading={save.isPending} onClick={store}>
        {t('tasks.board.aiApiKeySave', 'Enregistrer la clé')}
      </Button>
    </Group>
  );
}

/**
 * Limits the options drawn at once, not the models that can be found: typing filters the whole
 * list before the limit applies.
 */
const MOST_SHOWN = 200;

/**
 * Takes any model name, as the list only suggests. Picking an option, pressing Enter and leaving
 * the field all end in submit; the last two do so only if something was typed.
 */
function ModelField({ executor, settings, editor, state }: Props) {
  const { t } = useTranslation();
  const canEdit = settings.canEditInstructions;
  // Asked only for an editor and once a key is stored. Until an answer comes the suggestions are
  // empty, and the field still accepts a typed name.
  const models = useAnswer(
    'list-ai-helper-models',
    { executor: executor.uuid },
    { enabled: canEdit && !!state?.keyHint },
  );
  // The button sends the model shown in the field, so a try does not have to wait for a changed
  // model to be stored.
  const check = useAction('check-ai-helper');
  // Null follows the stored model. An empty string is a cleared field and must not bring the
  // stored name back.
  const [typed, setTyped] = useState<string | null>(null);
  const model = typed ?? executor.model;
  // Sends a change only if the trimmed name differs from the stored one. With "m1" stored, "m1 "
  // sends nothing and returns the field to the stored value; "m2" is sent and stays in typed, so
  // the field does not jump back to "m1" before the settings follow.
  const submit = (given: string) => {
    // An earlier result speaks of the model tried then, so it must not stay beside a newly
    // submitted one.
    check.reset();
    const wanted = given.trim();
    if (wanted !== executor.model)
      editor.change({ kind: 'executor-update', executorUuid: executor.uuid, model: wanted });
    setTyped(wanted === executor.model ? null : wanted);
  };
  // Undefined until a try has answered and again after a reset, which hides the line below. For a
  // failed try the line joins the problem's words and the message, leaving out whichever is empty.
  const outcome = check.data?.check;
  return (
    <div>
      <Group gap="sm" align="end">
        <Autocomplete
          label={t('tasks.board.aiApiModel', 'Modèle')}
          w="24rem"
          readOnly={!canEdit}
          limit={MOST_SHOWN}
          maxLength={200}
          data={(models.data?.models ?? []).map(({ id }) => id)}
          value={model}
          onChange={setTyped}
          onOptionSubmit={submit}
          onBlur={() => typed !== null && submit(typed)}
          onKeyDown={({ key }) => key === 'Enter' && typed !== null && submit(typed)}
        />
        {canEdit && (
          <Button
            variant="default"
            disabled={!state?.keyHint || !model.trim()}
            loading={check.isPending}
            onClick={() => check.mutate({ executor: executor.uuid, model: model.trim() || undefined })}
          >
            {t('tasks.board.aiApiCheck', 'Essayer')}
          </Button>
        )}
      </Group>
      {outcome && (
        <Text size="sm" role="status" c={outcome.ok ? 'green' : 'red'}>
          {outcome.ok
            ? t('executors.checkOk', 'La clé et le modèle fonctionnent.')
            : [problemWords[outcome.problem][i18next.language as Language], outcome.message]
                .filter(Boolean)
                .join(' — ')}
        </Text>
      )}
    </div>
  );
}

/**
 * Describes the AI by the first case that holds: a task in hand, a running queue, then its mode. A
 * task whose title is null is described by its doctor instead. The notices of a stop and of a full
 * day are independent and can appear together.
 */
function StateRow({ executor, state }: Props) {
  const { t } = useTranslation();
  const now = useNow();
  const doctorName = useDoctorName();
  const run = useAction('run-ai-helper');
  const input = { executor: executor.uuid };
  // Automatic mode counts as on even when idle, so it gets the stop button. The run button is left
  // for a manual AI with no task and no queue, and needs waiting tasks, a key and a model.
  const isOn = !!state?.working || !!state?.queue || executor.mode === 'auto';
  // Reaching the limit is enough: with perDay at 20, 19 tasks are not full and 20 are. An unknown
  // state counts as 0.
  const isFull = (state?.today ?? 0) >= executor.limits.perDay;
  return (
    <Stack gap={4}>
      <Group gap="sm">
        {state?.working && <Badge>{t('tasks.board.aiApiBusy', 'Au travail')}</Badge>}
        <Text size="sm">
          {state?.working
            ? state.working.title === null
              ? t('executors.worksFor', 'Travaille pour {{doctor}}', {
                  doctor: doctorName(state.working.doctorCode),
                })
              : t('tasks.board.aiApiWorking', 'Travaille à « {{title}} »', { title: state.working.title })
            : state?.queue
              ? t('tasks.board.aiApiQueueOn', 'Travaille aux tâches en attente')
              : executor.mode === 'auto'
                ? t('executors.isReady', 'Prend les tâches dès qu’elles arrivent')
                : t('executors.isWaiting', 'Attend qu’on la lance')}
        </Text>
        {isOn ? (
          <StopAiButton {...input} />
        ) : (
          <Button
            size="compact-sm"
            variant="light"
            loading={run.isPending}
            disabled={!state?.waiting || !state.keyHint || !executor.model}
            onClick={() => run.mutate(input)}
          >
            {t('tasks.board.aiApiRunQueue', 'Faire les tâches en attente')}
          </Button>
        )}
      </Group>
      {state?.stop && (
        <Text size="sm" c={state.stop.reason === 'errors' ? 'red' : 'dimmed'}>
          {state.stop.reason === 'errors'
            ? t('tasks.board.aiApiPaused', 'Arrêtée après trois échecs : {{detail}}', {
                detail: aiRunErrorText(state.stop.detail, t),
              })
            : t('tasks.board.aiApiStopped', 'Arrêtée {{when}}', {
                when: relativeTime(state.stop.at, now, t),
              })}
        </Text>
      )}
      {isFull && (
        <Text size="sm" c="red">
          {t('tasks.board.aiApiPerDay', 'Elle a fait ses {{n}} tâches pour aujourd’hui.', {
            n: executor.limits.perDay,
          })}
        </Text>
      )}
    </Stack>
  );
}

/** Saves a whole number within its bounds when it is left, and shows the stored one again otherwise. */
function LimitField({ executor, settings, editor, field, label }: Props & { field: AiLimit; label: string }) {
  const stored = executor.limits[field];
  // NumberInput can hand back a string, for instance when the field is emptied, so this is not
  // always a number and is converted on leaving.
  const [typed, setTyped] = useState<string | number>(stored);
  const { most } = aiLimits[field];
  return (
    <NumberInput
      label={label}
      description={`1 – ${most}`}
      readOnly={!settings.canEditInstructions}
      allowDecimal={false}
      value={typed}
      onChange={setTyped}
      onBlur={() => {
        const value = Number(typed);
        // With a maximum of 50, the values 0, 51 and 2.5 restore the stored limit. An emptied
        // field does too, because Number('') is 0 and falls below 1.
        if (!Number.isInteger(value) || value < 1 || value > most) return setTyped(stored);
        // Leaving the field unchanged sends nothing. A change carries this one limit only, not the
        // other two.
        if (value !== stored)
          editor.change({ kind: 'executor-update', executorUuid: executor.uuid, limits: { [field]: value } });
      }}
    />
  );
}

/**
 * Reads the time once, so the rows all measure from the same moment. Their keys join doctor and
 * run id, which keeps equal ids of different doctors apart.
 */
function Journal({ runs }: { runs: HelperState['journal'] }) {
  const { t } = useTranslation();
  const now = useNow();
  return (
    <section>
      <Text component="h3" size="sm" fw={600}>
        {t('tasks.board.aiApiJournal', 'Derniers travaux')}
      </Text>
      {runs.map((run) => (
        <AiRunRow key={`${run.doctorCode} ${run.id}`} run={run} now={now} withTask />
      ))}
    </section>
  );
}
