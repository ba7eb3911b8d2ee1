/*
 * Runs one of two checks on the sensor and shows the outcome as a single report. The full
 * diagnosis and the COM probe end in the same success handler, which stores the answer and then
 * tries to put its text on the clipboard. An answer carries either a text or an error, so a check
 * that ran but failed appears as an alert in the report section. While one check runs, the other
 * button is disabled and a loader stands in place of the previous report.
 */
import { Alert, Button, Group, Text, Textarea } from '@mantine/core';
import { IconAlertTriangle, IconCopy } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError, notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, useAction } from '../data/operations.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Loading } from '../ui/pages/states.tsx';

/** Tells how an X-ray sensor is attached to this workstation, as a text for support. */
export function XrayDiagnosticsPage() {
  const { t } = useTranslation();
  // Holds the latest answer from either action. It is undefined until the first one arrives, which
  // keeps the report section hidden before any check was started.
  const [answer, setAnswer] = useState<AnswerOf<'get-xray-diagnostics'>>();
  // The answer is stored before the copy is tried, so the report is on screen even when the
  // clipboard refuses. A browser may refuse because the click that started the check can lie
  // minutes back, hence a mere warning that points to the copy button.
  const onSuccess = (answer: AnswerOf<'get-xray-diagnostics'>) => {
    setAnswer(answer);
    if (answer.ok)
      copy(answer.text).catch(() =>
        notifyWarning(
          t(
            'xrayDiagnostics.notCopied',
            'Le rapport est prêt, mais pas encore copié : cliquez sur « Copier ».',
          ),
        ),
      );
  };
  const report = useAction('get-xray-diagnostics', { onSuccess });
  // Shares the handler above, so its answer must keep the same shape as that of the full
  // diagnosis.
  const probe = useAction('probe-sensor-com', { onSuccess });
  // Rejects when the clipboard can't be written, and the success notice is then skipped. Callers
  // must catch this themselves: the automatic copy warns, the button reports an error.
  const copy = async (text: string) => {
    await navigator.clipboard.writeText(text);
    notifySuccess(t('xrayDiagnostics.copied', 'Rapport copié.'));
  };
  const isBusy = report.isPending || probe.isPending;
  return (
    <SettingsPage
      mainAction={
        <Button loading={report.isPending} disabled={probe.isPending} onClick={() => report.mutate({})}>
          {t('xrayDiagnostics.run', 'Lancer le diagnostic')}
        </Button>
      }
    >
      <Section title={t('xrayDiagnostics.sensor', 'Capteur')}>
        <Text>
          {t(
            'xrayDiagnostics.intro',
            'Lancez le diagnostic sur le poste où le capteur est branché. Vuzo relève les pilotes TWAIN, les appareils USB, les logiciels d’imagerie et la réception DICOM, et copie le tout en un texte pour l’assistance. Cela dure jusqu’à deux minutes.',
          )}
        </Text>
      </Section>
      <Section title={t('xrayDiagnostics.com', 'Serveur COM de XIOS')}>
        <Text>
          {t(
            'xrayDiagnostics.comWarning',
            'Vuzo démarre le serveur COM du capteur (XIOSPlus.exe) pour voir s’il décrit ses fonctions. Sidexis peut perdre le capteur un instant : ne le faites pas pendant une prise de vue.',
          )}
        </Text>
        <Group>
          <Button
            variant="default"
            loading={probe.isPending}
            disabled={report.isPending}
            onClick={() => probe.mutate({})}
          >
            {t('xrayDiagnostics.probeCom', 'Interroger XIOS')}
          </Button>
        </Group>
      </Section>
      {(isBusy || answer) && (
        <Section title={t('xrayDiagnostics.report', 'Rapport')} wide="full">
          {isBusy ? (
            <Loading />
          ) : answer?.ok ? (
            <>
              <Group>
                <Button
                  variant="default"
                  leftSection={<IconCopy size={16} />}
                  onClick={() => copy(answer.text).catch(notifyError)}
                >
                  {t('commonButtons.copy', 'Copier')}
                </Button>
              </Group>
              <Textarea
                readOnly
                rows={24}
                wrap="off"
                aria-label={t('xrayDiagnostics.report', 'Rapport')}
                value={answer.text}
                onFocus={(event) => event.currentTarget.select()}
                styles={{ input: { fontFamily: 'var(--mantine-font-family-monospace)' } }}
              />
            </>
          ) : (
            <Alert
              color="red"
              icon={<IconAlertTriangle />}
              role="alert"
              title={t('xrayDiagnostics.failed', 'Le diagnostic a échoué')}
            >
              <Text ff="monospace" style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
                {answer?.error}
              </Text>
            </Alert>
          )}
        </Section>
      )}
    </SettingsPage>
  );
}
