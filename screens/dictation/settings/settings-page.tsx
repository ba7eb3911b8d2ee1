/*
 * Lets the user set up dictation: the speech service, the service that fills in the record, and
 * the instructions for the models. The page loads one state and hands it to its sections, which
 * send each change back through the shared `set`. Keys take another path: they go out by requests
 * of their own, whose failures come back as text for the key editor. Choosing a model first stores
 * the choice and then tries it.
 */
import { Button, Select, Stack, Switch, Text, Title } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import {
  type AiDictationSettings,
  type AiDictationState,
  speechAddresses,
  speechLanguageOf,
  speechLanguages,
} from '#shared/ai/dictation.ts';
import { type AiProvider, aiProviders, PROVIDER_LABEL } from '#shared/ai/providers.ts';
import { groupBy } from '#shared/group-by.ts';
import { type AnswerOf, type InputOf, useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { type Check, CheckLine } from './check-line.tsx';
import { DictationInstructionItem } from './instruction-item.tsx';
import { instructionEntries } from './instructions.ts';
import { DictationKeyEditor } from './key-editor.tsx';
import { dictationModelCheckText } from './model-check.ts';
import { aiFailureText } from './problems.ts';
import { useSavedMark } from './saved-mark.tsx';

type Change = InputOf<'ai-dictation/set'>['change'];
/**
 * Answers false when the change could not be stored, and does not reject. Callers may therefore
 * ignore the promise, while the choice of a model waits for it before going on.
 */
type Set = (change: Change) => Promise<boolean>;

/** The services that listen and write, their keys, and what the models are told. */
export function DictationSettingsPage() {
  const { t } = useTranslation();
  const state = useAnswer('ai-dictation/state', {});
  const save = useAction('ai-dictation/set');
  const [savedMark, showSaved] = useSavedMark();
  const set: Set = (change) =>
    save.mutateAsync({ change }).then(
      () => {
        // Instructions are stored while they are being written, so the mark at the top of the page
        // would start again and again during typing.
        if (change.key !== 'instruction') showSaved();
        return true;
      },
      () => false,
    );
  return (
    <SettingsPage
      actions={
        <>
          {savedMark}
          <Button variant="default" component={Link} to="/settings/ai-dictation/log">
            {t('aiDictation.log.title', 'Utilisation de l’IA')}
          </Button>
        </>
      }
    >
      <Answered by={state}>
        {(known) => (
          <>
            <SpeechSection {...known} set={set} />
            <FillSection {...known} set={set} />
            <InstructionsSection settings={known.settings} set={set} />
          </>
        )}
      </Answered>
    </SettingsPage>
  );
}

/**
 * What the sections get by spreading the loaded state, plus the one way to change it.
 */
type Part = AiDictationState & { set: Set };

function SpeechSection({ settings, keys, set }: Part) {
  const { t, i18n } = useTranslation();
  const request = useRequest();
  // French is the second choice, used when the runtime has no names for the language of the
  // interface.
  const names = new Intl.DisplayNames([i18n.language, 'fr'], { type: 'language' });
  // The speech model decides three things below: whether the automatic entry is offered, whether
  // medical languages are labelled as such, and under which of two settings the language is
  // stored. Each model thus keeps its own language, and switching back and forth doesn't overwrite
  // the other's.
  const isOak = settings.smModel === 'oak-1';
  // Sorting comes before the suffix is added, so the order follows the bare names and is the same
  // for both models. The second `map` also takes `isMedical` out of the options. With `enhanced`,
  // a medical language named "français" becomes "français (vocabulaire médical)"; with `oak-1` it
  // stays "français".
  const languages = speechLanguages
    .map(({ code, isMedical }) => ({ value: code, label: names.of(code) ?? code, isMedical }))
    .sort((a, b) => a.label.localeCompare(b.label, i18n.language))
    .map(({ isMedical, ...language }) => ({
      ...language,
      label:
        isMedical && !isOak
          ? t('aiDictation.settings.medical', '{{language}} (vocabulaire médical)', {
              language: language.label,
            })
          : language.label,
    }));
  // Kept apart from the sorted languages so that it comes first in the list, and is offered with
  // `oak-1` only.
  const automatic = {
    value: 'auto',
    label: t('aiDictation.settings.automatic', 'La langue parlée, reconnue d’elle-même'),
  };
  return (
    <Section title={t('aiDictation.settings.speech', 'Écouter')}>
      <Text c="dimmed" size="sm">
        {t(
          'aiDictation.settings.speechSends',
          'Pendant l’enregistrement, le son va au service vocal de Speechmatics, qui l’écrit. Vuzo ne garde pas le son.',
        )}
      </Text>
      <DictationKeyEditor
        hint={keys.speech}
        placeholder={t('aiDictation.settings.speechKey', 'Clé de Speechmatics')}
        onSave={(key) => request('ai-dictation/sm-key', { key }).then(() => undefined, errorText)}
      />
      <Select
        label={t('aiDictation.settings.speechModel', 'Modèle vocal')}
        allowDeselect={false}
        data={[
          { value: 'oak-1', label: t('aiDictation.settings.oak', 'Oak 1 : suit plusieurs langues') },
          {
            value: 'enhanced',
            label: t('aiDictation.settings.enhanced', 'Enhanced : une langue, avec vocabulaire médical'),
          },
        ]}
        value={settings.smModel}
        onChange={(value) => value && set({ key: 'smModel', value: value as AiDictationSettings['smModel'] })}
      />
      <Select
        label={t('aiDictation.settings.speechLanguage', 'Langue de la visite')}
        allowDeselect={false}
        searchable
        data={isOak ? [automatic, ...languages] : languages}
        value={speechLanguageOf(settings)}
        onChange={(value) =>
          value && set({ key: isOak ? 'smLanguageOak' : 'smLanguageEnhanced', value } as Change)
        }
      />
      <Switch
        label={t('aiDictation.settings.diarization', 'Distinguer qui parle')}
        checked={settings.smDiarization}
        onChange={({ currentTarget }) => set({ key: 'smDiarization', value: currentTarget.checked })}
      />
      <Select
        label={t('aiDictation.settings.speechAddress', 'Adresse du service vocal')}
        allowDeselect={false}
        data={speechAddresses}
        value={settings.smAddress}
        onChange={(value) => value && set({ key: 'smAddress', value })}
      />
    </Section>
  );
}

/**
 * The chosen provider selects the key hint and the model to show. The key editor and the model
 * choice both carry it in their React `key`, so a change of provider mounts them anew: a
 * half-typed key or the result of a trial is not carried over to another service. The model choice
 * appears only once that provider has a key.
 */
function FillSection({ settings, keys, set }: Part) {
  const { t } = useTranslation();
  const request = useRequest();
  const provider = settings.aiProvider;
  // Lives here and not in the editor, because the editor is replaced with each provider while this
  // handler still has to reach the current field.
  const keyField = useRef<HTMLInputElement>(null);
  const name = PROVIDER_LABEL[provider];
  return (
    <Section title={t('aiDictation.settings.fill', 'Remplir le dossier')}>
      <Text c="dimmed" size="sm">
        {t(
          'aiDictation.settings.fillSends',
          'Quand vous remplissez une case, le modèle choisi reçoit ce qui a été dit, le contenu de la case et vos consignes, avec le prénom, l’âge et le sexe des patients présents.',
        )}
      </Text>
      <SegmentedControl
        aria-label={t('aiDictation.settings.provider', 'Service d’IA')}
        data={aiProviders.map((value) => ({ value, label: PROVIDER_LABEL[value] }))}
        value={provider}
        onChange={(value) => {
          void set({ key: 'aiProvider', value: value as AiProvider });
          // Focus moves only if the chosen service has no key yet, since its key is what the user
          // has to enter next. It waits for a frame to give the editor time to change, and does
          // nothing if no field is mounted then.
          if (!keys[value as AiProvider]) requestAnimationFrame(() => keyField.current?.focus());
        }}
      />
      <DictationKeyEditor
        key={provider}
        inputRef={keyField}
        hint={keys[provider]}
        placeholder={t('aiDictation.settings.providerKey', 'Clé de {{provider}}', { provider: name })}
        onSave={(key) =>
          request('ai-dictation/ai-key', { provider, key }).then(() => undefined, aiFailureText)
        }
      />
      {keys[provider] && (
        <ModelChoice key={`${provider}-model`} {...{ provider, set }} model={settings.aiModels[provider]} />
      )}
      <Switch
        label={t('aiDictation.settings.recordAccess', 'Le modèle peut lire le dossier')}
        description={t(
          'aiDictation.settings.recordSends',
          'Il y lit, s’il en a besoin, les visites, résultats et ordonnances des patients présents. Leur identité n’est pas ajoutée, mais les textes et les noms des fichiers peuvent la contenir.',
        )}
        checked={settings.recordAccess}
        onChange={({ currentTarget }) => set({ key: 'recordAccess', value: currentTarget.checked })}
      />
    </Section>
  );
}

/**
 * Offers the models of one provider and tries the stored one, either after a new choice or by the
 * button. The list of models and the trial are separate requests, but share the line under the
 * field.
 */
function ModelChoice({ provider, model, set }: { provider: AiProvider; model: string; set: Set }) {
  const { t } = useTranslation();
  const request = useRequest();
  const models = useAnswer('ai-dictation/ai-models', { provider });
  // Null until the first trial, which leaves the line free for an error from loading the list.
  const [check, setCheck] = useState<Check | null>(null);
  const isShown = useRef(true);
  useEffect(() => {
    // Set again here because React's Strict Mode runs the cleanup once and then the effect again
    // on the same ref. With the initial value alone it would stay false, and no trial would ever
    // show its result.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  async function test() {
    setCheck({ state: 'busy', text: t('aiDictation.settings.checkingModel', 'Le modèle est essayé') });
    // A model that was tried and failed comes back as an answer with `ok` false, and gets its text
    // from the first handler. The second handles a request that failed itself. Both give a
    // `Check`, so the busy state ends either way.
    const outcome = await request('ai-dictation/ai-check', { provider }).then(
      (answer: AnswerOf<'ai-dictation/ai-check'>) => dictationModelCheckText(t, answer),
      (error) => ({ state: 'err' as const, text: errorText(error) }),
    );
    // A trial can outlast this component, for example when the provider is changed meanwhile. Its
    // outcome is then dropped.
    if (isShown.current) setCheck(outcome);
  }
  // A trial wins over an error from the list: once one has started, its state stays on the line
  // even if the list still can't be read.
  const shown: Check | null = check ?? (models.error && { state: 'err', text: aiFailureText(models.error) });
  const ids = (models.data ?? []).map(({ id }) => id);
  // Keeps the stored model selectable when the list lacks it or hasn't loaded. With model "x" and
  // ids "a", "b" the options are "x", "a", "b"; with no ids yet, just "x". `latest` needs no such
  // help, having an entry of its own, and is filtered from the ids below so that no value appears
  // twice.
  const known = model === 'latest' || ids.includes(model) ? ids : [model, ...ids];
  return (
    <Stack gap="xs">
      <Select
        label={t('aiDictation.settings.model', 'Modèle')}
        allowDeselect={false}
        searchable
        data={[
          { value: 'latest', label: t('aiDictation.settings.latest', 'Le plus récent') },
          ...known.filter((id) => id !== 'latest').map((id) => ({ value: id, label: id })),
        ]}
        value={model}
        onChange={async (value) => {
          // The trial names only the provider and not the model, so the choice must be stored
          // first. If storing fails, the trial is skipped.
          if (value && (await set({ key: 'aiModel', provider, value }))) await test();
        }}
      />
      {shown && <CheckLine {...shown} />}
      <Button
        variant="default"
        style={{ alignSelf: 'start' }}
        disabled={check?.state === 'busy'}
        onClick={test}
      >
        {t('aiDictation.settings.checkModel', 'Essayer le modèle')}
      </Button>
    </Stack>
  );
}

/**
 * Lists one text field for each kind of entry that can be dictated, under the title of its group.
 * The kinds come from a request of their own, so the rest of the page doesn't wait for them.
 */
function InstructionsSection({ settings, set }: { settings: AiDictationSettings; set: Set }) {
  const { t } = useTranslation();
  const types = useAnswer('get-consultation-data-types', {});
  return (
    <Section title={t('aiDictation.settings.instructions', 'Consignes')}>
      <Text c="dimmed" size="sm">
        {t(
          'aiDictation.settings.instructionsAbout',
          'Ce que vous diriez à une personne qui écrit pour vous. Chaque texte est enregistré pendant que vous l’écrivez.',
        )}
      </Text>
      <Answered by={types}>
        {(all) => {
          // Inactive types and those coded in ICD-10 get no instruction field.
          const written = all.filter(({ is_active, is_icd10 }) => is_active && !is_icd10);
          // A group with an empty name is shown without a title. An entry that has no text in the
          // settings gets null as its own, which keeps it distinct from one whose stored text is
          // empty.
          return [...groupBy(instructionEntries(written), ({ group }) => group)].map(([group, entries]) => (
            <Stack key={group} gap="md">
              {group && <Title order={3}>{group}</Title>}
              {entries.map((entry) => (
                <DictationInstructionItem
                  key={entry.id}
                  entry={entry}
                  own={settings.instructions[entry.id] ?? null}
                  onSave={(id, value) => set({ key: 'instruction', id, value })}
                />
              ))}
            </Stack>
          ));
        }}
      </Answered>
    </Section>
  );
}
