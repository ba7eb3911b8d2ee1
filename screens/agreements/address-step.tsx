/*
 * Renders the part of the signing dialog where the signer gives an address, asks for a code and
 * types it back. Progress lives in the `signing` object: both forms read it and call its methods,
 * so the view moves from address to code entry to confirmation as `isSent` and `verified` change.
 * The code form exists just between those two, which is why its local state starts empty whenever
 * it appears.
 */
import { Button, Group, Stack, Text, TextInput } from '@mantine/core';
import { IconCircleCheck } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { demoAccess } from '#shared/demo-access.ts';
import { isEmail } from '#shared/email.ts';
import type { Signing } from './use-signing.ts';

/** The signer's address, and the code that confirms it. */
export function AddressStep({
  signing,
  isFixed,
  isDemo,
}: {
  signing: Signing;
  /**
   * Makes the field read-only and swaps its description. Both descriptions disappear once the
   * address is verified.
   */
  isFixed: boolean;
  isDemo: boolean;
}) {
  const { t } = useTranslation();
  const { typed, email, isSent, verified, running } = signing;
  // Validity is judged on `email`, while the field displays `typed`, so the two must not be
  // swapped here.
  const isValid = isEmail(email);
  // An empty address asks for one, while a non-empty but invalid one such as "abc" is called
  // invalid. It is rendered just while `isValid` is false.
  const hint = email
    ? t(
        'agreements.badAddress',
        'Cette adresse n’est pas valide. Vérifiez la saisie avant de demander le code.',
      )
    : t(
        'agreements.noAddress',
        'Saisissez votre adresse email professionnelle pour recevoir le code de vérification.',
      );
  return (
    <Stack gap="xs">
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault();
          // Enter can still submit a form with a single text field after the button is gone, so
          // `isSent` is checked here too. Otherwise Enter would request a second code.
          if (isValid && !isSent) void signing.requestCode();
        }}
      >
        <Group align="start" wrap="nowrap">
          <TextInput
            flex={1}
            name="email"
            withAsterisk
            label={t('agreements.address', 'Votre adresse email professionnelle')}
            description={
              verified
                ? undefined
                : isFixed
                  ? t(
                      'agreements.addressFixed',
                      'Adresse reprise de la fiche du médecin ; elle se modifie sur le poste serveur. Le code de vérification et, après archivage, la copie du document y seront envoyés.',
                    )
                  : t(
                      'agreements.addressAbout',
                      'Le code de vérification et, après archivage, la copie du document y seront envoyés. Vous devez avoir accès à cette boîte : la signature y est rattachée.',
                    )
            }
            placeholder="docteur@cabinet.lu"
            readOnly={isFixed || running !== null}
            value={typed}
            onChange={({ currentTarget }) => signing.setAddress(currentTarget.value)}
          />
          {!isSent && (
            <Button
              type="submit"
              variant="light"
              mt="1.35rem"
              disabled={!isValid}
              loading={running === 'request'}
            >
              {t('agreements.requestCode', 'Recevoir le code de confirmation')}
            </Button>
          )}
        </Group>
      </form>
      {!isValid && (
        <Text c="dimmed" size="sm">
          {hint}
        </Text>
      )}
      {isSent && !verified && <CodeForm signing={signing} isDemo={isDemo} />}
      {verified && (
        <Group gap="xs" role="status">
          <IconCircleCheck size={18} color="var(--mantine-color-green-filled)" />
          {t('agreements.confirmed', 'Adresse confirmée : {{email}}', { email })}
        </Group>
      )}
    </Stack>
  );
}

function CodeForm({ signing, isDemo }: { signing: Signing; isDemo: boolean }) {
  const { t } = useTranslation();
  // Kept as a string, so leading zeros survive. The field strips non-digits and cuts at six:
  // pasting "12 34-567" gives "123456".
  const [code, setCode] = useState('');
  // The code last submitted. The error shows only while the field still holds it: after "123456"
  // fails, deleting the 6 hides the message, and typing it again brings it back.
  const [tried, setTried] = useState<string | null>(null);
  const { email, failure, running } = signing;
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        // Recorded before the check starts, so that a failure finds the matching code in place.
        setTried(code);
        void signing.verifyCode(code);
      }}
    >
      <Text size="sm" component="label" htmlFor="signature-code">
        {t(
          'agreements.codeSent',
          'Un code à 6 chiffres a été envoyé à {{email}}. Saisissez-le pour confirmer l’accès à cette adresse.',
          { email },
        )}{' '}
        {isDemo &&
          t('agreements.demoCode', 'Dans la démonstration, c’est {{code}}.', {
            code: demoAccess.signatureCode,
          })}
      </Text>
      <Group align="start" gap="xs" mt={4}>
        <TextInput
          id="signature-code"
          autoFocus
          inputMode="numeric"
          autoComplete="one-time-code"
          placeholder="000000"
          w="14rem"
          value={code}
          error={failure?.step === 'verify' && tried === code && failure.message}
          onChange={({ currentTarget }) => setCode(currentTarget.value.replace(/\D/g, '').slice(0, 6))}
        />
        <Button type="submit" variant="light" disabled={code.length < 6} loading={running === 'verify'}>
          {t('agreements.confirm', 'Confirmer')}
        </Button>
        <Button
          variant="subtle"
          loading={running === 'request'}
          onClick={() => {
            // Emptying the field also hides an earlier error, because the empty text no longer
            // equals the code that was tried.
            setCode('');
            void signing.requestCode();
          }}
        >
          {t('agreements.resend', 'Renvoyer')}
        </Button>
      </Group>
    </form>
  );
}
