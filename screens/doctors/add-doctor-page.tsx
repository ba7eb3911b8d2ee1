import { useForm } from '@mantine/form';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { useAction, WindowDoctor } from '../data/operations.ts';
import { Form } from '../ui/form.tsx';
import { FormRow } from '../ui/form-row.tsx';
import { SettingsPage } from '../ui/layouts.tsx';
import { Section } from '../ui/section.tsx';
import { DirectoryField } from './directory-field.tsx';
import { DoctorForm, emptyDoctor, focusFirst, useDoctorRules } from './doctor-form.tsx';
import { ProviderCodeField } from './provider-code-field.tsx';

/** Adds a doctor to this computer, and opens his account. */
export function AddDoctorPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const rules = useDoctorRules();
  const form = useForm({
    initialValues: { ...emptyDoctor, healthId: '', codePrestataire: '' },
    validate: {
      codePrestataire: (code) =>
        code.length < 2 && t('doctorForm.codeRequired', 'Indiquez le code prestataire.'),
      ...rules,
    },
  });
  // The first start asks for nothing more: the certificate can wait on the doctor's page.
  const next = use(WindowDoctor) ? '/settings/add-doctor-key' : '/';
  const add = useAction('add-doctor');
  const open = useAction('open-doctor', {
    onSuccess: () => navigate(next, { state: { isNewDoctor: true } }),
    onError: (_, { doctor }) => navigate(`/leave?doctor=${doctor}`),
  });
  const save = form.onSubmit((values) => {
    const specialty = values.specialty ? Number(values.specialty) : null;
    // If the user has left the page meanwhile, don't navigate.
    const openIt = () => open.mutate({ doctor: values.codePrestataire });
    add.mutate({ ...values, specialty }, { onSuccess: openIt });
  }, focusFirst(form));
  return (
    <SettingsPage>
      <Form
        isPage
        submit={t('addDoctorStep3Page.save', 'Ajouter le médecin')}
        onSubmit={save}
        isBusy={add.isPending || open.isPending}
      >
        <Section title={t('updateDoctorPage.record', 'Fiche')} wide>
          <FormRow columns="12rem 1fr">
            <ProviderCodeField
              {...form.getInputProps('codePrestataire')}
              value={form.values.codePrestataire}
              autoFocus
              required
            />
            <DirectoryField onChoose={form.setValues} />
          </FormRow>
          <DoctorForm form={form} />
        </Section>
      </Form>
    </SettingsPage>
  );
}
