/*
 * Lets the user choose how certificates are sent, which eConnector version is used, and whether it
 * runs. The page asks for the version info once and hands it to `Version` and `Runtime`, which
 * both open the same setup dialog through a callback. Each part saves through its own action.
 * `Runtime` is exported and leaves the dialog to its caller, so the practice page can show it per
 * doctor.
 */
import { Alert, Button, Code, Group, Radio, Stack, Switch, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { ServiceHandOverStep } from '../../windows-service/service-step.tsx';
import { EconnectorSaasDockerModal } from './setup-modal.tsx';

type Info = AnswerOf<'econnector-saas-image-version-get'>;
/**
 * The interval for the version info, while it is changing, and for the running state.
 */
const POLL_MS = 30_000;
/** The native program is activated, or updates itself, without telling us. */
const isNativeChanging = (info: Info) =>
  info.nativeActivationPending || (info.nativeBackend && info.installedVersion !== info.effectiveVersion);

/**
 * `Version` is keyed by `nativeBackend`: switching between Docker and the native program mounts it
 * anew, which drops a half-typed version and the result of the last save.
 */
export function EconnectorSaasSettingsPage() {
  const { t } = useTranslation();
  // Asks again only while a change is expected, for example with the native program at 1.1.0
  // installed and 1.2.0 effective. Once the two are equal and no activation is pending, the
  // expression is false and polling stops. It is also false before the first answer.
  const info = useAnswer(
    'econnector-saas-image-version-get',
    {},
    { refetchInterval: ({ state }) => !!state.data && isNativeChanging(state.data) && POLL_MS },
  );
  const service = useAnswer('get-service-state', { whenOffline: false });
  // The dialog is mounted only while this is true, so each opening starts it afresh, whether it
  // came from installing or from starting.
  const [isSettingUp, setSettingUp] = useState(false);
  const close = () => setSettingUp(false);
  return (
    <SettingsPage>
      <Section title={t('econnectorSaasSettings.sendMode', 'Envoi à la CNS')}>
        <SendMode />
      </Section>
      <Answered by={info}>
        {(answer) => (
          <>
            <Section title={t('econnectorSaasSettings.versionLabel', 'Version')}>
              <Version key={String(answer.nativeBackend)} info={answer} install={() => setSettingUp(true)} />
            </Section>
            <Section title={t('econnectorSaasSettings.runtime', 'Fonctionnement')}>
              <Runtime info={answer} start={() => setSettingUp(true)} />
            </Section>
          </>
        )}
      </Answered>
      {service.data?.available && (
        <Section
          title={t('econnectorSaasDockerModal.checklist.steps.vuzo.label', 'Cabinet ouvert en permanence')}
        >
          <ServiceHandOverStep />
        </Section>
      )}
      {isSettingUp && <EconnectorSaasDockerModal onReady={close} onClose={close} />}
    </SettingsPage>
  );
}

/**
 * There is no save button: a choice is stored as soon as it is made.
 */
function SendMode() {
  const { t } = useTranslation();
  const mode = useAnswer('get-ecit-send-mode', {});
  const save = useAction('set-ecit-send-mode');
  // While saving, the radio shows the value just chosen; afterwards the stored one counts again,
  // so a choice that couldn't be saved doesn't stay selected. The cast is needed because
  // `Radio.Group` reports a plain string.
  return (
    <Answered by={mode}>
      {(stored) => (
        <Radio.Group
          label={t('econnectorSaasSettings.sendThrough', 'Envoyer les certificats par')}
          value={save.isPending ? save.variables.value : stored}
          onChange={(value) => save.mutate({ value: value as typeof stored })}
        >
          <Stack gap="xs" mt="xs">
            <Radio
              value="Saas"
              label={t('econnectorSaasSettings.deployed', 'l’eConnector que Vuzo installe et démarre')}
            />
            <Radio
              value="Econnector"
              label={t('econnectorSaasSettings.local', 'le programme cnsConnector Desktop')}
            />
          </Stack>
        </Radio.Group>
      )}
    </Answered>
  );
}

/**
 * Saving a version only records the wish. Installing it is a separate step through `install`, or
 * happens later as the messages in `saved` tell.
 */
function Version({ info, install }: { info: Info; install(): void }) {
  const { t } = useTranslation();
  // Null stands for the default version and a string for one of the user's own; the empty string
  // means that the other option is chosen but nothing typed yet. The prop is read only at
  // mounting, so later changes of `info` don't overwrite what is being typed.
  const [custom, setCustom] = useState(info.customVersion);
  // A refused version arrives as an ordinary answer with `success` false, not as an error. Then
  // the typed text stays for correction; on success it is replaced by the version as stored.
  const save = useAction('econnector-saas-image-version-set', {
    onSuccess: (answer) => answer.success && setCustom(answer.info.customVersion),
  });
  // The reset removes the last result, which belonged to another version. After "not found" for
  // 9.9.9, the next keystroke takes the message away.
  const change = (version: string | null) => {
    setCustom(version);
    save.reset();
  };
  const { installedVersion, effectiveVersion } = info;
  // True also when nothing is installed yet, as long as an effective version is known.
  const isPending = installedVersion !== effectiveVersion;
  // The Docker variant needs the certificates first; the native one can be installed without them.
  const canInstall = info.hasP12 || info.nativeBackend;
  // Null becomes undefined here, which is how the default is sent. " 1.2.0 " is sent as "1.2.0".
  const version = custom?.trim();
  // The keys are the answer's error codes. The texts may use the current `version`, because any
  // edit clears the result they belong to.
  const errors = {
    invalid: t('econnectorSaasSettings.errorInvalid', 'Une version s’écrit par exemple 1.2.0.'),
    'not-found': t('econnectorSaasSettings.errorNotFound', 'La version {{version}} n’est pas publiée.', {
      version,
    }),
    unreachable: t(
      'econnectorSaasSettings.errorUnreachable',
      'La version {{version}} n’a pas pu être vérifiée : le site de téléchargement ne répond pas.',
      { version },
    ),
  };
  // The order matters: an installed version needs no further step, and a pending activation comes
  // before the question of certificates. With 1.1.0 installed, 1.2.0 effective, no activation
  // pending and neither certificates nor native program, the text says that installation waits for
  // the certificates.
  const saved = () => {
    if (!isPending) return t('econnectorSaasSettings.savedInstalled', 'Cette version est déjà installée.');
    if (info.nativeActivationPending)
      return t('econnectorSaasDockerModal.nativeActivation', 'L’eConnector attend son activation.');
    return canInstall
      ? t('econnectorSaasSettings.savedPending', 'Cette version sera installée avant le prochain envoi.')
      : t(
          'econnectorSaasSettings.savedPendingNoP12',
          'Cette version sera installée dès que l’eConnector aura ses certificats.',
        );
  };
  // The form counts as complete only when the choice differs from the stored one, and its submit
  // resolves to `success`, so a refused version gives false. The install button needs a version
  // still to be installed, the means to install it and no pending activation.
  return (
    <Form
      submit={t('ui.save', 'Enregistrer')}
      isComplete={custom !== info.customVersion}
      onSubmit={() => save.mutateAsync({ version }).then(({ success }) => success)}
      beside={
        isPending &&
        canInstall &&
        !info.nativeActivationPending && (
          <Button variant="default" onClick={install}>
            {t('econnectorSaasSettings.installNow', 'Installer la version {{version}}', {
              version: effectiveVersion,
            })}
          </Button>
        )
      }
    >
      <Radio.Group
        label={
          installedVersion
            ? t('econnectorSaasSettings.installedVersion', 'Version installée : {{version}}', {
                version: installedVersion,
              })
            : t('econnectorSaasSettings.notInstalled', 'L’eConnector n’est pas encore installé.')
        }
        value={custom === null ? 'default' : 'custom'}
        onChange={(choice) => change(choice === 'custom' ? '' : null)}
      >
        <Stack gap="xs" mt="xs">
          <Radio
            value="default"
            label={t('econnectorSaasSettings.defaultOption', 'Version prévue par Vuzo ({{version}})', {
              version: info.defaultVersion,
            })}
          />
          <Radio value="custom" label={t('econnectorSaasSettings.customOption', 'Autre version')} />
        </Stack>
      </Radio.Group>
      {custom !== null && (
        <TextInput
          required
          w="15rem"
          label={t('econnectorSaasSettings.customHint', 'Version indiquée par l’assistance')}
          placeholder="1.2.0"
          value={custom}
          onChange={(event) => change(event.currentTarget.value)}
        />
      )}
      {save.data?.success === false && (
        <Alert color="red" role="alert">
          {errors[save.data.errorCode]}
        </Alert>
      )}
      {save.data?.success && (
        <Alert color="green" role="status">
          {saved()}
        </Alert>
      )}
      {isPending && !canInstall && !save.data?.success && (
        <Text c="dimmed">
          {t(
            'econnectorSaasSettings.noP12Hint',
            'Pour l’installer, enregistrez d’abord les certificats de l’eConnector.',
          )}
        </Text>
      )}
    </Form>
  );
}

/**
 * `start` only asks the caller to open the setup dialog; stopping, the log and the choice of
 * native or Docker are handled here.
 */
export function Runtime({ info, start }: { info: Info; start(): void }) {
  const { t } = useTranslation();
  // Polled all the time the controls are shown, since the eConnector can start or stop without a
  // click here.
  const { data, error } = useAnswer('econnector-saas-docker-status', {}, { refetchInterval: POLL_MS });
  const choose = useAction('econnector-saas-native-set');
  const stop = useAction('econnector-saas-docker-stop');
  // An action, not a query, so the log is fetched only on a click, and again on each further one.
  // An answer with empty `logs` still opens the block, with a text saying so.
  const log = useAction('econnector-saas-docker-logs');
  // Used only when the status is `available`. A pending activation takes precedence, as "en
  // marche" alone would hide that a step is left.
  const running = info.nativeActivationPending
    ? t('econnectorSaasDockerModal.nativeActivation', 'L’eConnector attend son activation.')
    : t('econnectorSaasSettings.running', 'L’eConnector est en marche.');
  // An error is shown before any state. The start button appears while `available` isn't true,
  // thus also before the first answer, and during a pending activation; the stop button follows
  // `running`. With `running` true and `available` false both are offered. The switch shows
  // `info`, not the click, so it moves only when the info changes.
  return (
    <>
      <Switch
        label={t('econnectorSaasSettings.native', 'Le faire tourner sans Docker')}
        checked={info.nativeBackend}
        onChange={(event) => choose.mutate({ enabled: event.currentTarget.checked })}
      />
      <Text role="status" mih="1lh">
        {error
          ? errorText(error)
          : data &&
            (data.available ? running : t('econnectorSaasSettings.stopped', 'L’eConnector est arrêté.'))}
      </Text>
      <Group gap="sm">
        {(!data?.available || info.nativeActivationPending) && (
          <Button variant="default" onClick={start}>
            {t('econnectorSaasSettings.start', 'Démarrer')}
          </Button>
        )}
        {data?.running && (
          <Button variant="default" loading={stop.isPending} onClick={() => stop.mutate({})}>
            {t('econnectorSaasSettings.stop', 'Arrêter')}
          </Button>
        )}
        <Button variant="default" loading={log.isPending} onClick={() => log.mutate({})}>
          {t('econnectorSaasSettings.showLog', 'Afficher le journal')}
        </Button>
      </Group>
      {log.data && (
        <Code block mah="20rem" tabIndex={0}>
          {log.data.logs || t('econnectorSaasSettings.emptyLog', 'Le journal est vide.')}
        </Code>
      )}
    </>
  );
}
