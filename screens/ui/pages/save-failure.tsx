import { Alert } from '@mantine/core';
import { errorText } from '../../data/refusals.ts';

/** Why a dialog's form wasn't saved. It comes first in the form, which scrolls there. */
export const SaveFailure = ({ error }: { error: Error | null }) =>
  error && (
    <Alert ref={scrollTo} color="red" role="alert">
      {errorText(error)}
    </Alert>
  );

const scrollTo = (alert: HTMLElement | null) => alert?.scrollIntoView({ block: 'center' });
