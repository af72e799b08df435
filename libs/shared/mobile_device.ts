/*
 * Tells phones and tablets from other devices by patterns in the user agent; a stored override can
 * also force the phone layout, but leaves the Safari and Android fields as they are.
 */
import { readLocalStorage } from "./local_storage.ts";

export interface MobileDevice {
  /** A phone. Tablets are told by `detectTablet`. */
  isMobile: boolean;
  isMobileSafari: boolean;
  isAndroidTablet: boolean;
}

export function detectMobileDevice(userAgent: string): MobileDevice {
  const isMobile = /iPhone|iPod|Android.*Mobile|Windows Phone|IEMobile|BlackBerry|BB10|Opera Mini/.test(userAgent);
  return {
    // Tests of the phone layout run on computers.
    isMobile: isMobile || readLocalStorage("cypressEnvironmentOverride") === "mobile",
    isMobileSafari: isMobile && /iPhone|iPod/.test(userAgent),
    isAndroidTablet: /Android/.test(userAgent) && !isMobile,
  };
}

export function detectTablet(userAgent: string): boolean {
  // Android counts here only with no "Mobile" after it.
  return /iPad|Tablet|Kindle|PlayBook|Silk|Android(?!.*Mobile)|Windows(?!.*Phone)(?=.*Touch)/.test(userAgent);
}
