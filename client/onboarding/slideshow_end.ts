/*
 * Counts the end of the slideshow in the usage record, and as an analytics event unless tracking
 * is blocked. Neither is awaited, so the caller goes on at once.
 */
import { isAnalyticsTrackingBlocked } from "#client/settings/privacy_settings.ts";
import { captureAnalyticsEvent } from "#client/settings/usage/analytics.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";

/** Somebody has come through the first pages. */
export function countSlideshowEnd(): void {
  void recordUsage(Trackables.OnboardingSlideshowCompleted);
  if (!isAnalyticsTrackingBlocked()) void captureAnalyticsEvent(Trackables.OnboardingSlideshowCompleted);
}
