/*
 * Begins answering sentence page requests once the worker's script is evaluated.
 */
import { answerSentencePageRequests } from "#client/reader/text/sentence_page_worker.ts";

answerSentencePageRequests();
