/** How somebody is asked whether the use of the application may be measured. Stored: never change a value. */
export const ConsentBannerVariant = {
  Hidden: "h",
  BaseNotification: "bn",
  BaseNotificationWithTimeout: "bnt",
  /** These two ask before anything else, and measure nothing until there is an answer. */
  BiasedConfig: "bc",
  FullConfig: "fc",
} as const;
export type ConsentBannerVariant = (typeof ConsentBannerVariant)[keyof typeof ConsentBannerVariant];

const { BaseNotification, BiasedConfig, FullConfig, Hidden } = ConsentBannerVariant;

/** The European Union with the countries that share its rules, the United Kingdom and Switzerland. */
const asksFirst =
  "AT BE BG HR CY CZ DK EE FI FR DE GR HU IE IT LV LT LU MT NL PL PT RO SK SI ES SE IS LI NO GB CH GG JE IM GI".split(
    " ",
  );
/** Consent has to come first there too, in fewer words. */
const asksBriefly = "BR CN IN KR TH TR VN ZA".split(" ");
const saysNothing = "US".split(" ");

const variantByCountry = new Map<string, ConsentBannerVariant>([
  ["FALLBACK", BaseNotification],
  ...asksFirst.map((code) => [code, FullConfig] as const),
  ...asksBriefly.map((code) => [code, BiasedConfig] as const),
  ...saysNothing.map((code) => [code, Hidden] as const),
]);

/** Nothing for a code that no rule names. */
export const variantOfCountry = (code: string): ConsentBannerVariant | undefined =>
  variantByCountry.get(code.toUpperCase());

export const mustAskFirst = (variant: ConsentBannerVariant): boolean =>
  variant === FullConfig || variant === BiasedConfig;

export const allowsAnalyticsUnasked = (variant: ConsentBannerVariant): boolean => !mustAskFirst(variant);
