/** What a patient wrote to the doctor in the patient app. */
export interface PatientAppNotes {
  /** False if the patient doesn't use the app. */
  hasPatientKey: boolean;
  appointmentId: number | null;
  text: string | null;
  /** How many notes were sealed for a key that isn't here, as after a restore. */
  unreadable: number;
  files: NoteFile[];
}

export interface NoteFile {
  uuid: string;
  noteUuid: string;
  type: string;
  isImage: boolean;
}
