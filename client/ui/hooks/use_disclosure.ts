import { useState } from "react";

export interface Disclosure {
  isOpen: boolean;
  open(): void;
  close(): void;
  toggle(): void;
  setOpen(value: boolean): void;
}

/** Whether something is open: a popup, a folded section. */
export function useDisclosure(initial = false): Disclosure {
  const [isOpen, setOpen] = useState(initial);
  return {
    isOpen,
    open: () => setOpen(true),
    close: () => setOpen(false),
    toggle: () => setOpen((before) => !before),
    setOpen,
  };
}
