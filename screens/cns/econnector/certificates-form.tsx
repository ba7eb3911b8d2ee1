/*
 * Collects a file and a password for each of the two kinds and stores all four values in one
 * action. The fields share the state `typed`, keyed by kind. `save` checks the files, encodes them
 * and awaits the action, whose success clears the fields and informs the caller. A failure at any
 * of these steps rejects `save` and is shown below the fields.
 */
import { Alert, PasswordInput, Stack } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { base64Of } from '../../ui/base64.ts';
import { FileDrop } from '../../ui/forms/file-drop.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { certificateKinds } from './certificate-kinds.ts';

/**
 * Both kinds start from this same object. That works because `change` copies it and never writes
 * into it.
 */
const nothing = { file: null as File | null, password: '' };

/** Takes the two PKCS#12 files with which the eConnector authenticates and signs. */
export function EconnectorSaasP12Form({ onCancel, onSaved }: { onCancel?(): void; onSaved?(): void }) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState({ auth: nothing, sign: nothing });
  const [error, setError] = useState<Error>();
  const store = useAction('econnector-saas-p12-settings-set', {
    done: t('econnectorSaasP12Modal.saved', 'Les certificats sont enregistrés.'),
    // Does nothing, since the rejection of `mutateAsync` reaches `save().catch(setError)` and is
    // shown in the form.
    onError: () => {},
    onSuccess() {
      // On the settings page the form stays in place after saving, so without this the files and
      // passwords would remain in it.
      setTyped({ auth: nothing, sign: nothing });
      onSaved?.();
    },
  });
  async function save() {
    const { auth, sign } = typed;
    const incomplete = t('econnectorSaasP12Modal.allFieldsRequired', 'Choisissez les deux fichiers.');
    // The password inputs are marked `required`, but a missing file is noticed only here. Nothing
    // has been encoded or sent at this point.
    if (!auth.file || !sign.file) throw new ExplainedError(incomplete);
    // Removes the message of the previous attempt before the new one starts.
    setError(undefined);
    await store.mutateAsync({
      p12AuthBase64: await base64Of(auth.file),
      p12AuthPassword: auth.password,
      p12SignBase64: await base64Of(sign.file),
      p12SignPassword: sign.password,
    });
  }
  return (
    <Form
      isPage={!onCancel}
      submit={t('ui.save', 'Enregistrer')}
      guard={false}
      onSubmit={() => save().catch(setError)}
      onCancel={onCancel}
    >
      {(['auth', 'sign'] as const).map((kind) => {
        // Copies from the `typed` of this render, so it may be called only once per event: a
        // second call would undo the first. For example `change({ password: 'x' })` under `sign`
        // keeps `sign.file` and all of `auth`.
        const change = (changes: object) => setTyped({ ...typed, [kind]: { ...typed[kind], ...changes } });
        const name = t(certificateKinds[kind].key, certificateKinds[kind].french);
        return (
          <Stack key={kind} gap="xs" role="group" aria-label={name}>
            <FileDrop
              label={name}
              ending=".p12"
              most={0.25}
              file={typed[kind].file}
              onChange={(file) => change({ file })}
            />
            <PasswordInput
              required
              autoComplete="off"
              label={t('econnectorSaasP12Modal.password', 'Mot de passe du fichier')}
              value={typed[kind].password}
              onChange={(event) => change({ password: event.currentTarget.value })}
            />
          </Stack>
        );
      })}
      {error && (
        <Alert color="red" role="alert">
          {errorText(error)}
        </Alert>
      )}
    </Form>
  );
}
