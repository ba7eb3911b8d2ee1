/*
 * Uploads a .p12 file and its password for the doctor of this window, then moves on to the next
 * page. Two exported pages share the form and differ in where they lead and whether the step can
 * be put off. Submitting first checks that a file is chosen and readable, then runs the upload. A
 * refusal ends up beside the field it concerns, except for a certificate in another name, which
 * becomes a question and, after a yes, a second upload.
 */
import { Button, PasswordInput, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { Refusal } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { upload, useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { FileDrop } from '../ui/forms/file-drop.tsx';
import { Form } from '../ui/forms/form.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { OnEsantePortal } from './on-esante-portal.tsx';

/** Shown after a doctor was added, or if the key can't be read. It can be skipped. */
export function AddDoctorKeyPage() {
  // The flag comes with the navigation that led here. Opened without it, the page leads to the
  // start page instead of the activation page.
  const isNewDoctor = useLocation().state?.isNewDoctor === true;
  return <DoctorKeyPage next={isNewDoctor ? '/settings/activation' : '/'} canWait />;
}

export const UpdateDoctorKeyPage = () => <DoctorKeyPage next="/settings/update-doctor" />;

/** Gives the doctor's key and certificate, with which invoices are signed, to the computer that holds his data. */
function DoctorKeyPage({ next, canWait }: { next: string; canWait?: boolean }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { state } = useLocation();
  // Hands the received navigation state on, so the next page can still read it.
  const leave = () => navigate(next, { state });
  const { data: doctor } = useAnswer('get-doctor', {});
  const [file, setFile] = useState<File | null>(null);
  const [password, setPassword] = useState('');
  const [problem, setProblem] = useState<string | null>(null);
  const windowDoctor = use(WindowDoctor);
  const save = useAction('upload-doctor-key', {
    // The file is certain to be set here: submit returns early without one, and the retry in
    // onError follows an upload that already had it.
    mutationFn: (input) => upload('upload-doctor-key', input, file!, { doctor: windowDoctor }),
    done: t('updateDoctorKeyPage.updateSuccess', 'Le certificat est en place.'),
    onSuccess: leave,
    onError: async (error, input) => {
      // Errors that aren't refusals have no place in the form, so they become a notification.
      // Other refusals than certificate_of_other end here too, since the fields show them from
      // save.error.
      if (!(error instanceof Refusal)) return notifyError(error);
      if (error.code !== 'certificate_of_other') return;
      const question = {
        title: t('doctorKeyForm.otherTitle', 'Un certificat au nom de {{holder}}', error.detail),
        message: t('doctorKeyForm.otherMessage', 'Il servira à signer les factures de {{doctor}}.', {
          doctor: doctor?.title_name_surname,
        }),
        yes: t('doctorKeyForm.otherYes', 'L’utiliser quand même'),
      };
      // Sends the same password again, now with consent to the other holder. After a no, nothing
      // more is sent, and the file stays chosen in the form.
      if (await confirm(question)) save.mutate({ ...input, anyHolder: true });
    },
  });
  const submit = async () => {
    if (!file)
      return setProblem(t('updateDoctorKeyPage.unchanged', 'Aucun fichier choisi : rien n’a changé.'));
    // Reading the file shows whether the browser can still reach it, as it may have been moved or
    // deleted since it was chosen. The content isn't used here. An empty file passes, because its
    // buffer is still an object.
    if (!(await file.arrayBuffer().catch(() => null)))
      return setProblem(
        t('updateDoctorKeyPage.fileReadFailed', 'Ce fichier n’est plus là. Choisissez-le à nouveau.'),
      );
    return save.mutateAsync({ password: password.trim() });
  };
  // Splits the refusals between the two fields: pkcs12_password appears under the password, the
  // others under the file. The code certificate_of_other gives no text, as the question has
  // already dealt with it.
  const code = save.error instanceof Refusal ? save.error.code : null;
  const said = code && code !== 'certificate_of_other' ? errorText(save.error) : undefined;
  return (
    <SettingsPage>
      <Form
        isPage
        guard={false}
        submit={t('updateDoctorKeyPage.save', 'Enregistrer')}
        onSubmit={submit}
        isBusy={save.isPending}
        onCancel={canWait ? undefined : leave}
        beside={
          canWait && (
            <Button variant="default" onClick={leave}>
              {t('addDoctorKeyPage.later', 'Plus tard')}
            </Button>
          )
        }
      >
        <Section title={t('updateDoctorPage.certificate', 'Certificat')}>
          <Text>
            {t(
              'doctorKeyForm.what',
              'Ce fichier signe les factures et les échanges avec la CNS. Il reste chiffré sur l’ordinateur qui garde les données.',
            )}{' '}
            <OnEsantePortal>{t('myCertHint.text', 'Vous l’obtenez sur le portail eSanté.')}</OnEsantePortal>
          </Text>
          <FileDrop
            autoFocus
            label={t('doctorKeyForm.privateKey', 'Certificat du médecin (.p12)')}
            ending=".p12"
            most={5}
            file={file}
            onChange={(chosen) => {
              // A new file makes both the local problem and the last refusal outdated, so both are
              // cleared.
              setFile(chosen);
              setProblem(null);
              save.reset();
            }}
            error={problem ?? (code !== 'pkcs12_password' && said)}
          />
          <PasswordInput
            label={t('doctorKeyForm.passwordLabel', 'Mot de passe du fichier')}
            autoComplete="off"
            value={password}
            onChange={(event) => {
              // Clears the last refusal as soon as the password changes. The local problem stays,
              // since it concerns the file alone.
              setPassword(event.currentTarget.value);
              save.reset();
            }}
            error={code === 'pkcs12_password' && said}
          />
        </Section>
      </Form>
    </SettingsPage>
  );
}
