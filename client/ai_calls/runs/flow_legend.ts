import { translate } from "#client/runtime/translate.ts";

/** By which way something comes into a call of AI, or leaves it. Developers' views of calls sort by these, in this order. */
export const getAiFlowLegend = () => [
  { id: "clientInput", name: translate("Sent from the client"), color: "#16a34a" },
  { id: "data", name: translate("Databases, storage and outside sources"), color: "#7c3aed" },
  { id: "clientOutput", name: translate("Streamed to the client"), color: "#2563eb" },
];
