/** What people write about a file. An edit sends it back as it was read, beside what changed. */
export interface StoredFileDetails {
  title: string | null;
  description: string | null;
  /** The label. */
  content_type: number | null;
  created_at: string | null;
}

export const fileDetailsOf = ({
  title,
  description,
  content_type,
  created_at,
}: StoredFileDetails): StoredFileDetails => ({ title, description, content_type, created_at });
