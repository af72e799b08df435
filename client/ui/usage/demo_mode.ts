import { FastSession } from "#client/settings/fast_session.ts";

/** Somebody is being shown around. Reactive. */
export const isDemoMode = (): boolean => FastSession.isInDemoMode.get();
export const setDemoMode = (isOn: boolean): void => FastSession.isInDemoMode.set(isOn);
