/*
 * Lets the user send to everybody or to the first patients up to a number. The parent holds the
 * limit, where null means everybody, while the typed text stays here and survives a switch to
 * "all". Leaving the field with zero, nothing, or a number that covers everybody selects "all": of
 * 150 patients, 150 becomes "all" and 149 stays.
 */
import { Group, Radio, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { shownCount } from '../../data/numbers.ts';

interface Props {
  everybody: number;
  limit: number | null;
  onChange(limit: number | null): void;
  /** Tells whether the field holds no usable number. */
  onWrong(isWrong: boolean): void;
}

const USUAL = '200';

/** SMS cost money, so a wave can stop after a number of them. */
export function WaveSize({ everybody, limit, onChange, onWrong }: Props) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState(String(limit ?? USUAL));
  const isOn = limit !== null;
  // An empty field and "0" both give 0 and are wrong, but only while the limit is on.
  const isWrong = isOn && !Number(typed);
  // An empty field reports a limit of 0 together with `onWrong(true)`, so the parent must heed
  // both.
  const take = (text: string | null) => {
    onChange(text === null ? null : Number(text));
    onWrong(text !== null && !Number(text));
  };
  return (
    <Radio.Group
      label={t('inviteWave.sendTo', 'Envoyer')}
      value={isOn ? 'first' : 'all'}
      onChange={(chosen) => {
        // Choosing either option repairs an unusable number to 200.
        const text = Number(typed) ? typed : USUAL;
        setTyped(text);
        take(chosen === 'first' ? text : null);
      }}
    >
      <Group gap="sm" mt="xs" wrap="nowrap">
        <Radio value="all" label={t('inviteWave.allN', 'à tous ({{n}})', { n: shownCount(everybody) })} />
        <Radio value="first" label={t('inviteWave.first', 'aux premiers')} />
        <TextInput
          w="4rem"
          inputMode="numeric"
          aria-label={t('invitePatients.smsWaveSize', 'Nombre de SMS')}
          disabled={everybody === 0}
          error={isWrong}
          value={typed}
          onChange={(event) => {
            // Only digits stay, so "1 50" becomes 150. Typing also selects "first", because the
            // limit is no longer null.
            const digits = event.currentTarget.value.replace(/\D/g, '');
            setTyped(digits);
            take(digits);
          }}
          onBlur={() => (!Number(typed) || Number(typed) >= everybody) && take(null)}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        />
      </Group>
    </Radio.Group>
  );
}
