/*
 * Counts the SMS segments of the text on each render and stores nothing itself. The counter turns
 * orange once the text takes more than one segment. Characters outside the GSM set are listed
 * below it, and a button appears when at least one of them has a replacement. The button hands the
 * rewritten text to `onReplace`, and the counts change when the parent passes that text back in.
 */
import { Button, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { countSmsSegments, hasGsmReplacement, toGsmFriendlyText } from '#shared/invitations/sms-length.ts';

/** How many SMS the text needs, and which characters make it dearer. */
export function SmsLength({ text, onReplace }: { text: string; onReplace(text: string): void }) {
  const { t } = useTranslation();
  const { length, singleLimit: limit, segments, nonGsmChars } = countSmsSegments(text);
  const blank = t('invitePatients.smsInvisibleSpace', 'espace spécial');
  // A character that trims to nothing, such as a no-break space, would show as empty quotes, so it
  // gets a label.
  const chars = nonGsmChars.map((each) => (each.trim() ? `« ${each} »` : blank)).join(', ');
  return (
    <div>
      <Text size="sm" c={segments > 1 ? 'var(--mantine-color-orange-light-color)' : 'dimmed'}>
        {t('invitePatients.smsCounter', '{{length}} / {{limit}} caractères, {{segments}} SMS', {
          length,
          limit,
          segments,
        })}
        {segments > 1 &&
          ` — ${t('invitePatients.smsMultipart', 'chaque patient coûte {{segments}} SMS', { segments })}`}
      </Text>
      {chars && (
        <Text size="sm" c="var(--mantine-color-orange-light-color)">
          {t(
            'invitePatients.smsNonGsmChars',
            'Avec ces caractères, un SMS contient moins de texte : {{chars}}',
            { chars },
          )}
        </Text>
      )}
      {nonGsmChars.some(hasGsmReplacement) && (
        <Button
          size="compact-sm"
          variant="default"
          mt="xs"
          onClick={() => onReplace(toGsmFriendlyText(text))}
        >
          {t('invitePatients.smsReplaceChars', 'Les remplacer')}
        </Button>
      )}
    </div>
  );
}
