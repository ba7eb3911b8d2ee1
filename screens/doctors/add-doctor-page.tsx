/*
 * Takes the record of a new doctor, adds it, and then opens it. These are two actions in a row,
 * and the second starts only when the first has succeeded. Where the user lands depends on the
 * second: the next step of the setup, or the page for leaving if the opening failed.
 */
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { useAction, WindowDoctor } from '../data/operations.ts';
import { Form } from '../ui/forms/form.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';
import { useFields } from '../ui/forms/use-fields.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { DirectoryField } from './directory-field.tsx';
import { DoctorForm, emptyDoctor } from './doctor-form.tsx';
import { ProviderCodeField } from './provider-code-field.tsx';

/** Adds a doctor to this computer, and opens his account. */
export function AddDoctorPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const [card, field, change] = useFields({ ...emptyDoctor, healthId: '', codePrestataire: '' });
  // The first start asks for nothing more: the certificate can wait on the doctor's page.
  const next = use(WindowDoctor) ? '/settings/add-doctor-key' : '/';
  const add = useAction('add-doctor');
  const open = useAction('open-doctor', {
    // The activation page reads this flag from the navigation state to offer its finishing button.
    onSuccess: () => navigate(next, { state: { isNewDoctor: true } }),
    // The doctor has already been added at this point, so the user is sent on with the code
    // instead of staying on a form that would add it twice.
    onError: (_, { doctor }) => navigate(`/leave?doctor=${doctor}`),
  });
  const save = () => {
    // The form holds the specialty as text. "12" becomes 12, and an empty choice becomes null,
    // where `Number('')` would give 0.
    const specialty = card.specialty ? Number(card.specialty) : null;
    // If the user has left the page meanwhile, don't navigate.
    const openIt = () => open.mutate({ doctor: card.codePrestataire });
    // The promise covers the adding alone. The opening runs on after it, which is why the form is
    // also kept busy by `open.isPending`.
    return add.mutateAsync({ ...card, specialty }, { onSuccess: openIt });
  };
  return (
    <SettingsPage>
      <Form
        isPage
        submit={t('addDoctorStep3Page.save', 'Ajouter le médecin')}
        onSubmit={save}
        isBusy={open.isPending}
      >
        <Section title={t('updateDoctorPage.record', 'Fiche')} wide>
          <FormRow>
            <ProviderCodeField
              {...field('codePrestataire')}
              autoFocus
              required
              minLength={2}
              data-required-message={t('doctorForm.codeRequired', 'Indiquez le code prestataire.')}
            />
            <DirectoryField onChoose={change} />
          </FormRow>
          <DoctorForm values={card} onChange={change} />
        </Section>
      </Form>
    </SettingsPage>
  );
}
