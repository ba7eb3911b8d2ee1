import { Button, Stack, Text, Title } from '@mantine/core';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { makeRequest, useAnswer } from '../data/operations.ts';
import { InstallationContext } from './context.ts';
import { StartFrame } from './start-frame.tsx';

interface Props {
  children: ReactNode;
  /** Stands below the button of the failed window. */
  offer?: ReactNode;
}

/** An error in a page stops the whole window, rather than leaving it half working. */
export class ErrorBoundary extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    const stack = `${error.stack}\n${componentStack}`;
    void makeRequest('report-error', { type: 'ErrorBoundary', message: error.message, stack }).catch(
      () => {},
    );
  }

  override render() {
    return this.state.failed ? <FatalErrorScreen offer={this.props.offer} /> : this.props.children;
  }
}

/** An external browser has no application to quit, so reload the page. */
const quit = () => makeRequest('quit-application', {}).catch(() => location.reload());

function FatalErrorScreen({ offer }: { offer: ReactNode }) {
  const { t } = useTranslation();
  // The application frame, which usually provides it, is gone.
  const { data: installation } = useAnswer('get-installation', {});
  return (
    <StartFrame>
      <Stack align="start">
        <Title order={1}>{t('fatalError.heading', 'Cette fenêtre s’est arrêtée')}</Title>
        <Text>
          {t(
            'fatalError.reopen',
            'Une erreur inattendue est survenue. Ce qui était enregistré est en sécurité ; fermez Vuzo et ouvrez-le à nouveau.',
          )}
        </Text>
        <Button onClick={quit}>{t('fatalError.close', 'Fermer {{product}}', { product: 'Vuzo' })}</Button>
        {installation && <InstallationContext value={installation}>{offer}</InstallationContext>}
      </Stack>
    </StartFrame>
  );
}
