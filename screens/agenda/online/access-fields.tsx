/*
 * Draws the two inputs with which a doctor identifies himself for the online agenda. They hold no
 * state: the parent owns the values, and each keystroke hands it a new object with one field
 * replaced and the other kept. For a demonstration doctor, a line below gives the values to type.
 */
import { PasswordInput, Text, TextInput } from '@mantine/core';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { demoAccess } from '#shared/demo-access.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { FormRow } from '../../ui/forms/form-row.tsx';

export interface Access {
  /**
   * Kept as the typed text, so that the input shows just what was entered. `useActivation` makes
   * the number: ' 123 ' becomes 123, and '12a' becomes 0.
   */
  doctorId: string;
  code: string;
}

/** The id and the code that the maker gives a doctor for the online agenda. */
export function AccessFields({
  access,
  onChange,
  doctor = use(WindowDoctor),
  autoFocus,
}: {
  access: Access;
  onChange(access: Access): void;
  /** The default is the window's doctor. */
  doctor?: string;
  autoFocus?: boolean;
}) {
  const { t } = useTranslation();
  const { doctors } = useInstallation();
  // Both conditions must hold for the same entry: another demonstration doctor in the installation
  // doesn't bring up the hint for this one.
  const isDemo = doctors.some(({ codePrestataire, isDemo }) => isDemo && codePrestataire === doctor);
  return (
    <div>
      <FormRow>
        <TextInput
          label={t('doctorRegistrationForm.id', 'ID')}
          required
          inputMode="numeric"
          autoFocus={autoFocus}
          autoComplete="off"
          value={access.doctorId}
          onChange={(event) => onChange({ ...access, doctorId: event.currentTarget.value })}
        />
        <PasswordInput
          label={t('doctorRegistrationForm.code', 'Code')}
          required
          autoComplete="off"
          value={access.code}
          onChange={(event) => onChange({ ...access, code: event.currentTarget.value })}
        />
      </FormRow>
      {isDemo && doctor && (
        <Text c="dimmed" size="sm" mt="xs">
          {t(
            'doctorRegistrationForm.demo',
            'Dans la démonstration, l’ID est {{id}} et le code « {{code}} ».',
            {
              id: demoAccess.onlineDoctorId(doctor),
              code: demoAccess.activationCode,
            },
          )}
        </Text>
      )}
    </div>
  );
}
