import { callServerApi, idInPath } from "#client/storage/backend/backend_request.ts";

/** What the catalogue of the community holds. Whoever asks shows a failure. */

/** Of the backend: people look into it, the program reads only what stands here. */
export type CatalogueRecord = Record<string, unknown>;

export interface CatalogueEntry {
  _id: string;
  title?: string;
}

const CATALOGUE = "/admin/community_v2";
const studyDeckPath = (id: string) => `${CATALOGUE}/study_decks/${idInPath(id)}`;
const sourceContentPath = (id: string) => `${CATALOGUE}/source_contents/${idInPath(id)}`;

export async function getCommunityAdminDashboard(): Promise<CatalogueRecord> {
  return callServerApi(`${CATALOGUE}/dashboard`);
}

export async function getCommunityAdminStudyDeck(id: string): Promise<CatalogueRecord> {
  return callServerApi(studyDeckPath(id));
}

export async function deleteCommunityAdminStudyDeck(id: string): Promise<unknown> {
  return callServerApi(studyDeckPath(id), { method: "DELETE" });
}

/** Material of which decks are made. */
export async function getCommunityAdminSourceContent(id: string): Promise<CatalogueRecord> {
  return callServerApi(sourceContentPath(id));
}

export async function deleteCommunityAdminSourceContent(id: string): Promise<unknown> {
  return callServerApi(sourceContentPath(id), { method: "DELETE" });
}

/** How its outline came about. */
export async function getCommunityAdminOutlinePipelineDebugger(id: string): Promise<CatalogueRecord> {
  return callServerApi(`${sourceContentPath(id)}/outline_pipeline_debugger`);
}
