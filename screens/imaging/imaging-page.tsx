/*
 * Stacks the imaging settings on one page, with the images that need a decision at the top.
 */
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { DicomReceiverSettings } from './dicom-receiver.tsx';
import { FailedImages } from './failed-images.tsx';
import { ImagingFolders } from './imaging-folders.tsx';

export const ImagingPage = () => (
  <SettingsPage>
    <FailedImages />
    <ImagingFolders />
    <DicomReceiverSettings />
  </SettingsPage>
);
