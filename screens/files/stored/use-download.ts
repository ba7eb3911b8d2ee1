import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';

/** Saves a copy of a stored file where the user chooses. `doctor` is for a colleague's file. */
export function useDownload(doctor?: string) {
  const { t } = useTranslation();
  return useAction('download-file', {
    doctor,
    onSuccess: ({ success }) =>
      success && notifySuccess(t('preview.downloaded', 'La copie est enregistrée.')),
  });
}
