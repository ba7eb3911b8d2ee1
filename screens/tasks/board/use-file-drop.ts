import { type DragEvent, useState } from 'react';

/** Takes files that are dropped on an element. Other things that are dragged over it pass through. */
export function useFileDrop(onFiles: (files: File[]) => void) {
  const [isFileOver, setIsFileOver] = useState(false);
  const holdsFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');
  return {
    isFileOver,
    onDragOver(event: DragEvent) {
      if (!holdsFiles(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      setIsFileOver(true);
    },
    onDragLeave(event: DragEvent) {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsFileOver(false);
    },
    onDrop(event: DragEvent) {
      if (!holdsFiles(event)) return;
      event.preventDefault();
      setIsFileOver(false);
      const files = [...event.dataTransfer.files];
      if (files.length) onFiles(files);
    },
  };
}
