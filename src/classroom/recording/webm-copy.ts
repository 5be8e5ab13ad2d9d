import { BlobSource, EncodedPacketSink, Input, type InputAudioTrack, type InputVideoTrack, WEBM } from 'mediabunny'
import { openFilm } from './webm.ts'

/** The same film with its length and an index, which a browser's own recording lacks: it can be searched to any moment. */
export async function searchable(recording: Blob): Promise<Blob> {
  const input = new Input({ source: new BlobSource(recording), formats: [WEBM] })
  const [picture, sound] = [await input.getPrimaryVideoTrack(), await input.getPrimaryAudioTrack()]
  if (!picture || !sound) return recording
  const { film, pictures, sounds, file } = await openFilm()
  const copy = async (track: InputVideoTrack | InputAudioTrack, source: typeof pictures | typeof sounds) => {
    const meta = { decoderConfig: await track.getDecoderConfig() } as EncodedVideoChunkMetadata & EncodedAudioChunkMetadata
    for await (const packet of new EncodedPacketSink(track).packets()) {
      await source.add(packet.timestamp < 0 ? packet.clone({ timestamp: 0 }) : packet, meta)
    }
    source.close()
  }
  await Promise.all([copy(picture, pictures), copy(sound, sounds)])
  await film.finalize()
  return file()
}
