/** Which channel, genre and tags of the published categories a form stands at. */

import { useState } from 'react';
import type { ShortTaxonomy } from '../../common/records/library';
import { MOST_TAGS, type ShortTaxonomyPick } from './run-model';
import { genresForChannel, useShortTaxonomy } from './taxonomy';

const DEFAULT_CHANNEL = 'general';

interface Chosen {
  readonly channelId: string;
  readonly genreId: string;
  readonly tagIds: readonly string[];
}

/** The choice with its names: what the taxonomy does not have counts as not chosen. */
export function pickFrom(taxonomy: ShortTaxonomy, chosen: Chosen): ShortTaxonomyPick {
  const { channels, tags } = taxonomy.payload;
  const channel = channels.find(({ id }) => id === chosen.channelId) ?? channels[0];
  const genre = genresForChannel(taxonomy, channel?.id ?? '').find(({ id }) => id === chosen.genreId);
  return {
    channelId: channel?.id ?? '',
    genreId: genre?.id ?? '',
    tagIds: chosen.tagIds,
    channelName: channel?.name ?? '',
    genreName: genre?.name ?? '',
    genreHint: genre?.hint ?? '',
    tagNames: tags.filter(({ id }) => chosen.tagIds.includes(id)).map(({ name }) => name),
    taxonomyVersion: taxonomy.version,
  };
}

/** The state of a form's category; a genre goes with its channel. */
export function useCategory(initial: Partial<Chosen> = {}) {
  const taxonomy = useShortTaxonomy();
  const [chosen, setChosen] = useState<Chosen>({
    channelId: initial.channelId || DEFAULT_CHANNEL,
    genreId: initial.genreId ?? '',
    tagIds: initial.tagIds ?? [],
  });
  const pick = pickFrom(taxonomy, chosen);
  return {
    taxonomy,
    pick,
    genres: genresForChannel(taxonomy, pick.channelId),
    /** A genre that the new channel has too may stay. */
    setChannel(channelId: string, keepsGenre = true) {
      const stays =
        keepsGenre && genresForChannel(taxonomy, channelId).some(({ id }) => id === chosen.genreId);
      setChosen({ ...chosen, channelId, genreId: stays ? chosen.genreId : '' });
    },
    setGenre: (genreId: string) => setChosen({ ...chosen, genreId }),
    toggleTag(id: string) {
      const { tagIds } = chosen;
      if (tagIds.includes(id)) setChosen({ ...chosen, tagIds: tagIds.filter((one) => one !== id) });
      else if (tagIds.length < MOST_TAGS) setChosen({ ...chosen, tagIds: [...tagIds, id] });
    },
  };
}
