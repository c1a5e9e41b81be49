import type { LanguageModel } from 'ai';
import { trustSystemCertificates } from '../../base/webClient.ts';
import type { EnterpriseConfig } from '../common/enterpriseChannels.ts';

export const DEFAULT_BEDROCK_REGION = 'us-east-1';

/**
 * A chat model at one of the clouds. Who asks, each cloud's client finds out by itself, from what its own tools have
 * left on this machine. The clients are large, so each is loaded when it is first needed.
 */
export async function getEnterpriseAIModel(
  provider: string,
  modelId: string,
  config: EnterpriseConfig,
  fetch?: typeof globalThis.fetch,
): Promise<LanguageModel> {
  await trustSystemCertificates(); // before the clients sign in, which they do with requests of their own
  switch (provider) {
    case 'bedrock': {
      const { createAmazonBedrock } = await import('@ai-sdk/amazon-bedrock');
      const { fromNodeProviderChain } = await import('@aws-sdk/credential-providers');
      return createAmazonBedrock({
        region: config.bedrockRegion || DEFAULT_BEDROCK_REGION,
        credentialProvider: fromNodeProviderChain({ profile: config.bedrockProfile || undefined }),
        fetch,
      })(modelId);
    }
    case 'azure': {
      const { createAzure } = await import('@ai-sdk/azure');
      return createAzure({
        baseURL: config.azureEndpoint && azureBaseUrl(config.azureEndpoint),
        apiVersion: config.azureApiVersion || '2024-10-21',
        useDeploymentBasedUrls: true,
        fetch,
      }).chat(modelId);
    }
    case 'vertex': {
      const { createVertex } = await import('@ai-sdk/google-vertex');
      return createVertex({
        project: config.vertexProject || undefined,
        location: config.vertexLocation || 'us-central1',
        fetch,
      })(modelId);
    }
    default:
      throw new Error(`Unsupported enterprise provider: ${provider}`);
  }
}

/** People enter what the portal shows: the resource's bare address, or the whole one of a deployment. */
function azureBaseUrl(endpoint: string): string {
  const { origin, pathname } = new URL(endpoint);
  return `${origin}${pathname.replace(/\/openai(\/.*)?$|\/+$/, '')}/openai`;
}
