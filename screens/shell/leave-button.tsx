import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { setConnectionProblem } from '../data/connection-problem.ts';

/** The way out of a dialog that stays for as long as the account's data can't be reached. */
export function LeaveButton() {
  const { t } = useTranslation();
  return (
    <Button variant="default" component={Link} to="/leave" onClick={() => setConnectionProblem(null)}>
      {t('connection.otherDoctor', 'Changer de compte')}
    </Button>
  );
}
