import { SettingsPage } from '../ui/layouts.tsx';
import { DicomReceiverSettings } from './dicom-receiver.tsx';
import { FailedImages } from './failed-images.tsx';

export const ImagingPage = () => (
  <SettingsPage>
    <FailedImages />
    <DicomReceiverSettings />
  </SettingsPage>
);
