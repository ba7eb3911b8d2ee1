import i18next from 'i18next';
import type { ImageProblem } from '#shared/imaging/decoded-image.ts';

/** Says why a DICOM file can't be shown. Any other reason is given as it is. */
export function explainImageProblem(problem: string): string {
  const { t } = i18next;
  const texts: Record<ImageProblem, string> = {
    notDicom: t('dicomViewer.notDicom', 'Ce fichier n’est pas un fichier DICOM.'),
    noPixels: t('dicomViewer.noPixels', 'Ce fichier DICOM ne contient pas d’image.'),
    unsupported: t('dicomViewer.unsupported', 'Vuzo n’affiche pas ce type d’image DICOM.'),
    damaged: t('preview.imageDamaged', 'Cette image est illisible.'),
    tooLarge: t('dicomViewer.tooLarge', 'Cette image est trop grande pour être affichée.'),
  };
  return texts[problem as ImageProblem] ?? problem;
}
